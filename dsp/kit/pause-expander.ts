import { pointerTo } from './floats';

/** -70 dB. */
const threshold: f32 = 0.000316;
/** The lowest level of the envelope. */
const minLevel: f32 = 1e-9;
const releaseSeconds: f32 = 0.3;

/**
 * A downward expander for pauses: 1:2 below -70 dB. Its envelope follower has no attack time, so that onsets are
 * unchanged.
 */
export class PauseExpander {
  /** The amount of the expansion, from 0 to 1. */
  private amount: f32 = 0;
  private slope: f32 = 0;
  private level: f32 = threshold;
  private release: f32;

  constructor(rate: f32) {
    this.release = Mathf.exp(-1 / (releaseSeconds * rate));
  }

  clear(): void {
    this.level = threshold;
  }

  /** Ramps to another amount in `frames` frames, or sets it at once if that is 0. */
  rampTo(amount: f32, frames: i32): void {
    this.slope = frames > 0 ? (amount - this.amount) / <f32>frames : 0;
    if (frames == 0) this.amount = amount;
  }

  /** Works on two channels in place. A single channel is given twice. */
  apply(left: usize, right: usize, frames: i32): void {
    if (this.amount == 0 && this.slope == 0) return;
    for (const end = pointerTo(left, frames); left < end; left += 4, right += 4) {
      const l = load<f32>(left);
      const r = load<f32>(right);
      this.amount += this.slope;
      this.level = max(max(abs(l), abs(r)), max(minLevel, this.level * this.release));
      if (this.level >= threshold) continue;
      const gain: f32 = 1 - this.amount * (1 - this.level / threshold);
      store<f32>(left, l * gain);
      store<f32>(right, r * gain);
    }
  }
}
