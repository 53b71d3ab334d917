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
  /** Left out: the take is only gathered. */
  document?: AudioDocument;
  /** Punches in: overwrites these frames and stops at their end. */
  replace?: FrameRange | null;
  /** Where the take is inserted otherwise. Default: the cursor. */
  at?: number;
  /** Of the take. Default: the document's, else the input's. */
  sampleRate?: number;
  /** Default: the document's, else the input's, up to two. */
  channels?: number;
  /** Names the copy that is kept of a take without a document while it comes in. */
  draft?: AudioDocument;
  /**
   * Keeps the take in sync with playback: drops what came in while sound was still on its way out and back in, and
   * follows the clock of the output.
   */
  compensate?: boolean;
  /** Called when there is more of the take to show. */
  onData?(take: TakeBuffer): void;
}

export interface RecordedTake {
  readonly channels: readonly SampleChannel[];
  readonly sampleRate: number;
  readonly frames: number;
  /** What `compensate` has dropped. */
  readonly latencyFrames: number;
  /** The second of the audio clock that was audible when the input began. Undefined: not measured. */
  readonly heardFrom?: number;
  /** The document that it is in. Null: it is in none. */
  readonly document: AudioDocument | null;
}

/** One recording: takes in blocks of input and brings them, at the right rate, into its document. */
export class Recording {
  readonly take: TakeBuffer;
  /** Of the take. */
  readonly sampleRate: number;
  readonly document: AudioDocument | null;
  /** What a copy of the take is named after. */
  readonly draft: AudioDocument | null;
  /** Where the take begins in the document. */
  readonly start: number;
  /** What `compensate` drops. */
  readonly latencyFrames: number;
  readonly #input: TakeInput;
  /** Null without a document, and where the take cannot have its rate. */
  readonly #step: TakeStep | null;
  readonly #onData: RecordingOptions['onData'];

  /** The engine's input is open. Without the DSP module the take keeps the input's rate. */
  constructor(engine: AudioEngine, dsp: DspModule | null, options: RecordingOptions) {
    const { document, at = document?.cursor ?? 0, compensate, onData } = options;
    const { inputRate: rate, input } = engine;
    const wantedRate = options.sampleRate ?? document?.sampleRate ?? rate;
    const sampleRate = dsp ? wantedRate : rate;
    const replace = nonEmptyRange(options.replace);
    const mask = document?.channelMask ?? null;
    // Nothing moves later in one channel alone: beside one that is off, the others are overwritten.
    const openEnd = mask ? Number.POSITIVE_INFINITY : undefined;
    const room = replace ? replace.end - replace.start : openEnd;
    const channels = options.channels ?? document?.channelCount ?? Math.min(2, input?.channels ?? 2);
    this.sampleRate = sampleRate;
    this.document = document ?? null;
    this.draft = document ?? options.draft ?? null;
    this.start = replace?.start ?? at;
    this.latencyFrames = compensate ? Math.round(roundTripSeconds(engine) * sampleRate) : 0;
    this.#onData = onData;
    this.take = new TakeBuffer(channels, {
      skip: this.latencyFrames,
      limit: room && Math.ceil((room * sampleRate) / wantedRate),
    });
    this.#input = new TakeInput(this.take, dsp, {
      channels,
      inputRate: rate,
      sampleRate,
      followsOutput: compensate,
    });
    this.#step =
      document?.sampleRate === sampleRate ? new TakeStep(document, { start: this.start, room, mask }) : null;
  }

  /** The second of the audio clock that was audible when the input began. Undefined: not measured. */
  get heardFrom(): number | undefined {
    return this.#input.heardFrom;
  }

  /** Adds a block of input. If that fails, the take is closed, so that it has no hole. */
  receive(input: readonly Float32Array[], times?: InputTimes): void {
    if (this.take.full) return;
    try {
      this.#input.add(input, times);
    } catch (error) {
      this.take.close();
      throw error;
    }
  }

  /** Adds what is still on its way through the conversion. What comes in later is left out. */
  endInput(): void {
    try {
      this.#input.end();
    } finally {
      this.take.close();
      this.#input.free();
    }
  }

  /** Shows the take as far as it has come. False when the user has taken it back, which ends the recording. */
  show(): boolean {
    this.#onData?.(this.take);
    return this.#step?.update(this.take.toChannels()) ?? true;
  }

  /** Puts the whole take into the document, unless that has got another sample rate. */
  finish(): RecordedTake {
    const channels = this.take.toChannels();
    return {
      channels,
      sampleRate: this.sampleRate,
      frames: this.take.length,
      latencyFrames: this.latencyFrames,
      heardFrom: this.heardFrom,
      document: this.#step?.finish(channels) ? this.document : null,
    };
  }
}

/** The audio thread takes input in blocks of 128 frames, for which a sample waits half as long on average. */
const blockWaitFrames = 64;

/**
 * The latency from the mix to the ear and back through the input, in seconds. The times of the input contain the way
 * back.
 */
export function roundTripSeconds(engine: AudioEngine): number {
  const { outputLatencyFrames, rate, input, inputHasTimes } = engine;
  if (inputHasTimes) return outputLatencyFrames / rate;
  return (outputLatencyFrames + blockWaitFrames) / rate + (input ? inputLatency(input) : 0);
}
