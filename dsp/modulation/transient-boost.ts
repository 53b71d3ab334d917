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
  private fastReleaseCoefficient: f32;
  private slowAttackCoefficient: f32;
  private slowReleaseCoefficient: f32;

  constructor(rate: f32) {
    this.fastReleaseCoefficient = 1 - Mathf.exp(-1 / (fastRelease * rate));
    this.slowAttackCoefficient = 1 - Mathf.exp(-1 / (slowAttack * rate));
    this.slowReleaseCoefficient = 1 - Mathf.exp(-1 / (slowRelease * rate));
  }

  clear(): void {
    this.fastEnvelope = silence;
    this.slowEnvelope = silence;
  }

  /** Returns the gain for a sample of this magnitude: 1, and up to `1 + 3 * amount` during a transient. */
  next(magnitude: f32, amount: f32): f32 {
    const fallen = this.fastEnvelope + this.fastReleaseCoefficient * (magnitude - this.fastEnvelope);
    this.fastEnvelope = max(silence, max(magnitude, fallen));
    const coefficient =
      this.fastEnvelope > this.slowEnvelope ? this.slowAttackCoefficient : this.slowReleaseCoefficient;
    this.slowEnvelope += coefficient * (this.fastEnvelope - this.slowEnvelope);
    const above = this.fastEnvelope - threshold * this.slowEnvelope;
    return above > 0 ? 1 + amount * maxBoost * (above / this.fastEnvelope) : 1;
  }
}
