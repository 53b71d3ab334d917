import { type Envelope, envelopeAt } from './envelope';
import { LinearRamp } from './linear-ramp';
import { panGain } from './pan';
import type { PositionHistory } from './position-history';

/**
 * The automation interval. Envelopes are read at its multiples on the timeline and interpolated linearly in between,
 * which avoids zipper noise and makes the result independent of the block size.
 */
export const automationFrames = 128;

/**
 * The offset of a frame in its automation interval. Frames can be negative: effects process sound from before frame 0,
 * too.
 */
export function automationOffset(frame: number): number {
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
  latency = 0;

  readonly #history: PositionHistory;
  #settings: FaderSettings = {
    gain: 1,
    pan: 0,
    volumeEnv: undefined,
    panEnv: undefined,
    panLaw: undefined,
  };
  /** The current automation interval: its frames, and the gains at both ends. */
  #from = 0;
  #to = -1;
  #leftStart = 0;
  #rightStart = 0;
  #leftEnd = 0;
  #rightEnd = 0;
  /** The gains before the last change of settings, and the progress of the ramp from there. */
  #leftBefore = 0;
  #rightBefore = 0;
  readonly #settingsRamp = new LinearRamp(1);
  /** The length of the current block. */
  #frames = 0;

  constructor(history: PositionHistory) {
    this.#history = history;
  }

  /** Changes the settings. The gains ramp over `rampFrames`, or jump for 0. */
  set(settings: FaderSettings, rampFrames = 0): void {
    this.#settings = settings;
    this.#to = -1;
    this.#leftBefore = this.left + this.leftStep * this.#frames;
    this.#rightBefore = this.right + this.rightStep * this.#frames;
    this.#settingsRamp.set(0);
    this.#settingsRamp.set(1, rampFrames);
  }

  finish(): void {
    this.#to = -1;
    this.#settingsRamp.finish();
  }

  /** Computes the gains for a block, which must not cross a multiple of `automationFrames`. */
  moveTo(frame: number, frames: number): void {
    this.#frames = frames;
    if (frame < this.#from || frame >= this.#to) this.#moveToInterval(frame);
    const length = this.#to - this.#from;
    this.leftStep = (this.#leftEnd - this.#leftStart) / length;
    this.rightStep = (this.#rightEnd - this.#rightStart) / length;
    this.left = this.#leftStart + this.leftStep * (frame - this.#from);
    this.right = this.#rightStart + this.rightStep * (frame - this.#from);
    if (this.#settingsRamp.isConstantAt(1)) return;
    this.#rampFromBefore(frames);
  }

  #rampFromBefore(frames: number): void {
    const ramp = this.#settingsRamp;
    ramp.advance(frames);
    const start = ramp.level;
    const end = start + ramp.step * frames;
    const leftEnd = interpolate(this.#leftBefore, this.left + this.leftStep * frames, end);
    const rightEnd = interpolate(this.#rightBefore, this.right + this.rightStep * frames, end);
    this.left = interpolate(this.#leftBefore, this.left, start);
    this.right = interpolate(this.#rightBefore, this.right, start);
    this.leftStep = (leftEnd - this.left) / frames;
    this.rightStep = (rightEnd - this.right) / frames;
  }

  #moveToInterval(frame: number): void {
    const { volumeEnv, panEnv } = this.#settings;
    const start = frame - automationOffset(frame);
    if (start !== this.#to) this.#computeEndGains(start);
    this.#leftStart = this.#leftEnd;
    this.#rightStart = this.#rightEnd;
    this.#from = start;
    this.#to = start + automationFrames;
    if (volumeEnv || panEnv) this.#computeEndGains(this.#to);
    else this.#to = Number.POSITIVE_INFINITY;
  }

  #computeEndGains(frame: number): void {
    const { gain, pan, volumeEnv, panEnv, panLaw } = this.#settings;
    const delayedFrame = volumeEnv || panEnv ? this.#history.frameBefore(frame, this.latency) : 0;
    const volume = gain * envelopeAt(volumeEnv, delayedFrame);
    this.#leftEnd = volume;
    this.#rightEnd = volume;
    if (panLaw === undefined) return;
    const panned = pan + envelopeAt(panEnv, delayedFrame, 0);
    this.#leftEnd *= panGain(panned, panLaw);
    this.#rightEnd *= panGain(-panned, panLaw);
  }
}

function interpolate(before: number, now: number, fraction: number): number {
  return before + (now - before) * fraction;
}
