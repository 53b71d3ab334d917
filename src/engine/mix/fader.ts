import { envelopeAt } from './envelope';
import type { MixEnvelopePoint } from './graph';
import { panGain } from './pan';

/**
 * Automation is read at every 128th frame of the timeline and ramps in between, so that it sounds the same
 * in blocks of any length and never clicks.
 */
export const automationFrames = 128;

export interface FaderSettings {
  gain: number;
  pan?: number;
  volumeEnv?: readonly MixEnvelopePoint[];
  panEnv?: readonly MixEnvelopePoint[];
  /** The timeline frame at which the envelopes' own time begins. */
  origin?: number;
  /** From `panExponent`. Absent: pan plays no part. */
  panLaw?: number;
}

/** The gain of each side at a frame, and by how much it changes with each frame that follows. */
export interface Gains {
  left: number;
  right: number;
  leftStep: number;
  rightStep: number;
}

/** Volume and pan with their automation: gains that hold from `moveTo` to the next multiple of `automationFrames`. */
export class Fader implements Gains {
  left = 0;
  right = 0;
  leftStep = 0;
  rightStep = 0;

  readonly #settings: FaderSettings;
  /** Where the fader stood before somebody moved it. */
  #before: Fader | null;
  /** The ramp at hand: its frames and its gains at both ends. */
  #from = 0;
  #until = -1;
  #leftStart = 0;
  #rightStart = 0;
  #leftEnd = 0;
  #rightEnd = 0;

  /** With the fader that played until now, the new one glides from its place: a jump would click. */
  constructor(settings: FaderSettings, before: Fader | null = null) {
    this.#settings = settings;
    this.#before = before;
  }

  moveTo(frame: number): void {
    if (frame < this.#from || frame >= this.#until) this.#ramp(frame);
    this.left = this.#leftStart + this.leftStep * (frame - this.#from);
    this.right = this.#rightStart + this.rightStep * (frame - this.#from);
  }

  #ramp(frame: number): void {
    const { volumeEnv, panEnv } = this.#settings;
    const start = frame - (frame % automationFrames);
    const end = start + automationFrames;
    if (start !== this.#until) this.#readEnd(start);
    this.#from = start;
    this.#leftStart = this.#leftEnd;
    this.#rightStart = this.#rightEnd;
    this.#until = volumeEnv?.length || panEnv?.length ? end : Number.POSITIVE_INFINITY;
    if (this.#before) {
      this.#before.moveTo(frame);
      this.#from = frame;
      this.#leftStart = this.#before.left;
      this.#rightStart = this.#before.right;
      this.#until = end;
      this.#before = null;
    }
    this.#readEnd(end);
    this.leftStep = (this.#leftEnd - this.#leftStart) / (end - this.#from);
    this.rightStep = (this.#rightEnd - this.#rightStart) / (end - this.#from);
  }

  #readEnd(frame: number): void {
    const { gain, pan = 0, volumeEnv, panEnv, origin = 0, panLaw } = this.#settings;
    const volume = gain * envelopeAt(volumeEnv, frame - origin);
    this.#leftEnd = volume;
    this.#rightEnd = volume;
    if (panLaw === undefined) return;
    const panned = pan + envelopeAt(panEnv, frame - origin, 0);
    this.#leftEnd *= panGain(panned, panLaw);
    this.#rightEnd *= panGain(-panned, panLaw);
  }
}
