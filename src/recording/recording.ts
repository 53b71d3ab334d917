import type { AudioDocument } from '../audio/audio-document';
import type { SampleChannel } from '../audio/samples';
import { type FrameRange, nonEmptyRange } from '../core/frame-range';
import type { DspModule } from '../engine/dsp';
import type { AudioEngine, InputTimes } from '../engine/engine';
import { inputLatency } from '../engine/input-latency';
import { TakeBuffer } from './take-buffer';
import { TakeInput } from './take-input';
import { TakeStep } from './take-step';

export interface RecordingOptions {
  /** The document to record into. Default: none, the take is only returned. */
  document?: AudioDocument;
  /** The punch-in range, which the take overwrites. The recording stops at its end. */
  replace?: FrameRange | null;
  /** The frame at which the take is inserted if there is no punch-in range. Default: the cursor. */
  at?: number;
  /** The sample rate of the take. Default: that of the document, else of the input. */
  sampleRate?: number;
  /** The number of channels. Default: that of the document, else of the input, at most 2. */
  channels?: number;
  /**
   * For takes without `document`: gives the name and the metadata of the recovery copy that is stored during the
   * recording.
   */
  draft?: AudioDocument;
  /**
   * Whether to keep the take in sync with playback: compensates the round-trip latency and the drift between the clocks
   * of input and output.
   */
  compensate?: boolean;
  /** Called when the take has grown. */
  onData?(take: TakeBuffer): void;
}

export interface RecordedTake {
  readonly channels: readonly SampleChannel[];
  readonly sampleRate: number;
  readonly frames: number;
  /** The latency that `compensate` has removed from the start. */
  readonly latencyFrames: number;
  /** The second of the audio clock that was audible when the first frame was captured. Undefined: not measured. */
  readonly audibleAtStart?: number;
  /** The document that contains the take. Null: none. */
  readonly document: AudioDocument | null;
}

/** A recording: converts blocks of input to the sample rate of its take, and puts the take into its document. */
export class Recording {
  readonly take: TakeBuffer;
  /** The sample rate of the take. */
  readonly sampleRate: number;
  readonly document: AudioDocument | null;
  /** Gives the name and the metadata of the recovery copy. */
  readonly draft: AudioDocument | null;
  /** The frame of the document at which the take starts. */
  readonly start: number;
  /** The latency that `compensate` removes from the start, in frames of the take. */
  readonly latencyFrames: number;
  readonly #input: TakeInput;
  /** Null without a document, and if the take can't be converted to its sample rate. */
  readonly #step: TakeStep | null;
  readonly #onData: RecordingOptions['onData'];

  /** Requires an open input. Without the DSP module, the take keeps the sample rate of the input. */
  constructor(engine: AudioEngine, dsp: DspModule | null, options: RecordingOptions) {
    const { document, at = document?.cursor ?? 0, compensate, onData } = options;
    const { inputRate, input } = engine;
    const wantedRate = options.sampleRate ?? document?.sampleRate ?? inputRate;
    const sampleRate = dsp ? wantedRate : inputRate;
    const replace = nonEmptyRange(options.replace);
    const mask = document?.channelMask ?? null;
    // Inserting would shift only some of the channels against the others, so it overwrites the enabled ones instead.
    const maskedPunchFrames = mask ? Number.POSITIVE_INFINITY : undefined;
    const punchFrames = replace ? replace.end - replace.start : maskedPunchFrames;
    const channels = options.channels ?? document?.channelCount ?? Math.min(2, input?.channels ?? 2);
    this.sampleRate = sampleRate;
    this.document = document ?? null;
    this.draft = document ?? options.draft ?? null;
    this.start = replace?.start ?? at;
    this.latencyFrames = compensate ? Math.round(roundTripSeconds(engine) * sampleRate) : 0;
    this.#onData = onData;
    this.take = new TakeBuffer(channels, {
      skip: this.latencyFrames,
      limit: punchFrames && Math.ceil((punchFrames * sampleRate) / wantedRate),
    });
    this.#input = new TakeInput(this.take, dsp, {
      channels,
      inputRate,
      sampleRate,
      compensatesDrift: compensate,
    });
    this.#step =
      document?.sampleRate === sampleRate
        ? new TakeStep(document, { start: this.start, punchFrames, mask })
        : null;
  }

  /** The second of the audio clock that was audible when the first frame was captured. Undefined: not measured. */
  get audibleAtStart(): number | undefined {
    return this.#input.audibleAtStart;
  }

  /** Adds a block of input. If that fails, closes the take, so that later blocks can't leave a gap. */
  receive(input: readonly Float32Array[], times?: InputTimes): void {
    if (this.take.full) return;
    try {
      this.#input.add(input, times);
    } catch (error) {
      this.take.close();
      throw error;
    }
  }

  /** Adds the rest of the converter's output and closes the take. Later input is ignored. */
  endInput(): void {
    try {
      this.#input.end();
    } finally {
      this.take.close();
      this.#input.free();
    }
  }

  /** Updates the take in its document. Returns false if the user has undone it, which ends the recording. */
  show(): boolean {
    this.#onData?.(this.take);
    return this.#step?.update(this.take.toChannels()) ?? true;
  }

  /** Puts the complete take into the document, unless the sample rate of that has changed. */
  finish(): RecordedTake {
    const channels = this.take.toChannels();
    return {
      channels,
      sampleRate: this.sampleRate,
      frames: this.take.length,
      latencyFrames: this.latencyFrames,
      audibleAtStart: this.audibleAtStart,
      document: this.#step?.finish(channels) ? this.document : null,
    };
  }
}

/** The latency of blocks on the audio thread. They have 128 frames, so samples wait for half as long on average. */
const blockWaitFrames = 64;

/**
 * The round-trip latency in seconds: from the mix to the ear, and back through the input. The times of input blocks
 * already account for the way back.
 */
export function roundTripSeconds(engine: AudioEngine): number {
  const { outputLatencyFrames, rate, input, inputHasTimes } = engine;
  if (inputHasTimes) return outputLatencyFrames / rate;
  return (outputLatencyFrames + blockWaitFrames) / rate + (input ? inputLatency(input) : 0);
}
