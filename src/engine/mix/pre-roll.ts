import { type ClipContext, ClipMixer } from './clip-mixer';
import { automationFrames } from './fader';
import { type ClipGroup, preRollDistance, preRollPause } from './packed-graph';
import { addSignal } from './signal';
import { makeBuffers } from './sum';
import type { MixEffects } from './surround-effects';

/** Scratch buffers for the input of a chain and for one group of clips, by number of channels. */
const scratchBuffers = new Map(
  [2, 6].map((channels) => [channels, [makeBuffers(channels), makeBuffers(channels)]]),
);

/** Clips that a chain is going to process. */
export interface PreRollInput {
  readonly group: ClipGroup;
  /** The frame of the timeline at which the chain gets them. */
  readonly start: number;
  /** Temporary instances of their own effects. Null: none. */
  readonly effects: MixEffects | null;
}

interface PreRollOptions {
  /** The length of the audio, in frames. */
  readonly length: number;
  readonly channels: number;
  readonly context: ClipContext;
}

/**
 * The pre-roll of an effect chain. Effects that estimate the noise floor need one, or they leave loud noise in the first
 * second. The chain processes the beginning of its clips before that is audible, and then silence, in which the estimate
 * persists. Its other effects are reset.
 */
export class PreRoll {
  /** The frame of the timeline at which it has to begin. */
  readonly start: number;
  readonly #effects: MixEffects;
  readonly #inputs: readonly (PreRollInput & { readonly mixer: ClipMixer })[];
  readonly #scratch: readonly (readonly Float64Array[])[];
  /** The audio, in frames of the timeline. If it is shorter than the pre-roll, it is repeated. */
  readonly #audioStart: number;
  readonly #audioLength: number;
  readonly #length: number;
  /** The number of frames that were processed. */
  #done = 0;

  constructor(
    effects: MixEffects,
    inputs: readonly PreRollInput[],
    { length, channels, context }: PreRollOptions,
  ) {
    const silentContext = { ...context, missing: undefined };
    this.start = Math.min(...inputs.map(({ start }) => start)) - preRollDistance(length);
    this.#effects = effects;
    this.#inputs = inputs.map((input) => ({
      ...input,
      mixer: new ClipMixer(input.group.clips, channels, silentContext),
    }));
    this.#scratch = scratchBuffers.get(channels)!;
    this.#audioStart = Math.min(...inputs.map(({ group, start }) => Math.max(start, group.audibleStart)));
    const end = Math.max(...inputs.map(({ group }) => group.end));
    this.#audioLength = Math.min(length, Math.ceil(end) - this.#audioStart);
    this.#length = length;
  }

  /** Processes a piece if one is due at a frame of the timeline. Returns whether the pre-roll is over. */
  advance(frame: number): boolean {
    if (frame < this.start) return false;
    if (this.#done === 0) this.#effects.beginPreRoll();
    // After a jump or an edit, the clips may have begun already.
    if (!this.#effects.isInPreRoll) return true;
    const [signal] = this.#scratch;
    for (const channel of signal) channel.fill(0);
    if (this.#done < this.#length) this.#addClips(this.#audioStart + (this.#done % this.#audioLength));
    this.#effects.process(signal, automationFrames, true);
    const hadAudio = this.#done < this.#length;
    this.#done += automationFrames;
    if (hadAudio && this.#done >= this.#length) this.#effects.pausePreRoll();
    if (this.#done < this.#length + preRollPause) return false;
    this.#effects.endPreRoll();
    return true;
  }

  free(): void {
    for (const { effects } of this.#inputs) effects?.free();
  }

  #addClips(frame: number): void {
    const [signal, clips] = this.#scratch;
    for (const { group, mixer, effects } of this.#inputs) {
      if (frame < group.audibleStart) continue;
      for (const channel of clips) channel.fill(0);
      mixer.add(clips, 0, frame, automationFrames);
      effects?.process(clips, automationFrames);
      for (let c = 0; c < clips.length; c++) addSignal(signal[c], clips[c], automationFrames, 1, 0);
    }
  }
}
