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

/** Volume and pan with their automation. `moveTo` a frame, then read the gains there and their slopes. */
export class Fader {
  left = 0;
  right = 0;
  /** Change a frame, up to the next multiple of `automationFrames`. */
  leftStep = 0;
  rightStep = 0;

  readonly #settings: FaderSettings;
  readonly #automated: boolean;
  #cell = Number.NaN;
  #leftStart = 0;
  #rightStart = 0;
  #leftEnd = 0;
  #rightEnd = 0;

  constructor(settings: FaderSettings) {
    this.#settings = settings;
    this.#automated = Boolean(settings.volumeEnv?.length || settings.panEnv?.length);
    this.#readEnd(0);
    this.left = this.#leftEnd;
    this.right = this.#rightEnd;
  }

  moveTo(frame: number): void {
    if (!this.#automated) return;
    const cell = Math.floor(frame / automationFrames);
    if (cell !== this.#cell) this.#enter(cell);
    const offset = frame - cell * automationFrames;
    this.left = this.#leftStart + this.leftStep * offset;
    this.right = this.#rightStart + this.rightStep * offset;
  }

  #enter(cell: number): void {
    if (cell !== this.#cell + 1) this.#readEnd(cell * automationFrames);
    this.#leftStart = this.#leftEnd;
    this.#rightStart = this.#rightEnd;
    this.#readEnd((cell + 1) * automationFrames);
    this.leftStep = (this.#leftEnd - this.#leftStart) / automationFrames;
    this.rightStep = (this.#rightEnd - this.#rightStart) / automationFrames;
    this.#cell = cell;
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
