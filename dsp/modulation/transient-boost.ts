/** The minimum of both envelopes. */
const silence: f32 = 1e-9;

/** Time constants of the envelope followers, in seconds. */
const fastRelease: f32 = 0.03;
const slowAttack: f32 = 0.03;
const slowRelease: f32 = 0.08;
const maxBoost: f32 = 3;
/** The ratio of the envelopes above which a transient is detected. */
const threshold: f32 = 1.5;

/** Detects transients by two envelope followers: the fast one rises above the slow one. */
export class TransientBoost {
  private fastEnvelope: f32 = silence;
  private slowEnvelope: f32 = silence;
  private fastReleaseShare: f32;
  private slowAttackShare: f32;
  private slowReleaseShare: f32;

  constructor(rate: f32) {
    this.fastReleaseShare = 1 - Mathf.exp(-1 / (fastRelease * rate));
    this.slowAttackShare = 1 - Mathf.exp(-1 / (slowAttack * rate));
    this.slowReleaseShare = 1 - Mathf.exp(-1 / (slowRelease * rate));
  }

  clear(): void {
    this.fastEnvelope = silence;
    this.slowEnvelope = silence;
  }

  /** Returns the gain for a sample of this magnitude: 1, and up to `1 + 3 * amount` during a transient. */
  next(size: f32, amount: f32): f32 {
    const fallen = this.fastEnvelope + this.fastReleaseShare * (size - this.fastEnvelope);
    this.fastEnvelope = max(silence, max(size, fallen));
    const share = this.fastEnvelope > this.slowEnvelope ? this.slowAttackShare : this.slowReleaseShare;
    this.slowEnvelope += share * (this.fastEnvelope - this.slowEnvelope);
    const above = this.fastEnvelope - threshold * this.slowEnvelope;
    return above > 0 ? 1 + amount * maxBoost * (above / this.fastEnvelope) : 1;
  }
}
