import { type Envelope, envelopeAt } from './envelope';
import { Glide } from './glide';
import { panGain } from './pan';
import type { Trail } from './trail';

/**
 * The automation interval. Envelopes are read at its multiples on the timeline and interpolated linearly in between,
 * which avoids zipper noise and makes the result independent of the block size.
 */
export const automationFrames = 128;

/**
 * The offset of a frame in its automation interval. Frames can be negative: effects process sound from before frame 0,
 * too.
 */
export function framesIntoCell(frame: number): number {
  const frames = frame % automationFrames;
  return frames < 0 ? frames + automationFrames : frames;
}

export interface FaderSettings {
  gain: number;
  pan: number;
  volumeEnv: Envelope | undefined;
  panEnv: Envelope | undefined;
  /** From `panExponent`. Undefined: no panning. */
  panLaw: number | undefined;
}

/** The gain of each side at the first frame of a block, and its change per frame. */
export interface Gains {
  left: number;
  right: number;
  leftStep: number;
  rightStep: number;
}

/** Volume and pan with their automation. The gains are those of the block that `moveTo` last got. */
export class Fader implements Gains {
  left = 0;
  right = 0;
  leftStep = 0;
  rightStep = 0;
  /** The latency of the signal that it fades, in frames. Automation is delayed by as much. */
  late = 0;

  readonly #trail: Trail;
  #settings: FaderSettings = {
    gain: 1,
    pan: 0,
    volumeEnv: undefined,
    panEnv: undefined,
    panLaw: undefined,
  };
  /** The current automation interval: its frames, and the gains at both ends. */
  #from = 0;
  #until = -1;
  #leftStart = 0;
  #rightStart = 0;
  #leftEnd = 0;
  #rightEnd = 0;
  /** The gains before the last change of settings, and the progress of the ramp from there. */
  #leftBefore = 0;
  #rightBefore = 0;
  readonly #arrival = new Glide(1);
  /** The length of the current block. */
  #frames = 0;

  constructor(trail: Trail) {
    this.#trail = trail;
  }

  /** Changes the settings. The gains ramp over `glide` frames, or jump for 0. */
  set(settings: FaderSettings, glide = 0): void {
    this.#settings = settings;
    this.#until = -1;
    this.#leftBefore = this.left + this.leftStep * this.#frames;
    this.#rightBefore = this.right + this.rightStep * this.#frames;
    this.#arrival.set(0);
    this.#arrival.set(1, glide);
  }

  arrive(): void {
    this.#until = -1;
    this.#arrival.arrive();
  }

  /** Computes the gains for a block, which must not cross a multiple of `automationFrames`. */
  moveTo(frame: number, frames: number): void {
    this.#frames = frames;
    if (frame < this.#from || frame >= this.#until) this.#ramp(frame);
    const length = this.#until - this.#from;
    this.leftStep = (this.#leftEnd - this.#leftStart) / length;
    this.rightStep = (this.#rightEnd - this.#rightStart) / length;
    this.left = this.#leftStart + this.leftStep * (frame - this.#from);
    this.right = this.#rightStart + this.rightStep * (frame - this.#from);
    if (this.#arrival.restsAt(1)) return;
    this.#glide(frames);
  }

  #glide(frames: number): void {
    const arrival = this.#arrival;
    arrival.move(frames);
    const start = arrival.level;
    const end = start + arrival.step * frames;
    const leftEnd = mix(this.#leftBefore, this.left + this.leftStep * frames, end);
    const rightEnd = mix(this.#rightBefore, this.right + this.rightStep * frames, end);
    this.left = mix(this.#leftBefore, this.left, start);
    this.right = mix(this.#rightBefore, this.right, start);
    this.leftStep = (leftEnd - this.left) / frames;
    this.rightStep = (rightEnd - this.right) / frames;
  }

  #ramp(frame: number): void {
    const { volumeEnv, panEnv } = this.#settings;
    const start = frame - framesIntoCell(frame);
    if (start !== this.#until) this.#readEnd(start);
    this.#leftStart = this.#leftEnd;
    this.#rightStart = this.#rightEnd;
    this.#from = start;
    this.#until = start + automationFrames;
    if (volumeEnv || panEnv) this.#readEnd(this.#until);
    else this.#until = Number.POSITIVE_INFINITY;
  }

  #readEnd(frame: number): void {
    const { gain, pan, volumeEnv, panEnv, panLaw } = this.#settings;
    const heard = volumeEnv || panEnv ? this.#trail.before(frame, this.late) : 0;
    const volume = gain * envelopeAt(volumeEnv, heard);
    this.#leftEnd = volume;
    this.#rightEnd = volume;
    if (panLaw === undefined) return;
    const panned = pan + envelopeAt(panEnv, heard, 0);
    this.#leftEnd *= panGain(panned, panLaw);
    this.#rightEnd *= panGain(-panned, panLaw);
  }
}

function mix(before: number, now: number, share: number): number {
  return before + (now - before) * share;
}
