/** Levels never go below this one. */
const silence: f32 = 1e-9;

/** How fast the level is followed, in seconds. */
const quickFall: f32 = 0.03;
const slowRise: f32 = 0.03;
const slowFall: f32 = 0.08;
const mostLift: f32 = 3;
/** How much higher than before the level has to be. */
const rise: f32 = 1.5;

/** Finds attacks: where the level stands well above what it was just before. */
export class AttackLift {
  private quick: f32 = silence;
  private slow: f32 = silence;
  private quickFallShare: f32;
  private slowRiseShare: f32;
  private slowFallShare: f32;

  constructor(rate: f32) {
    this.quickFallShare = 1 - Mathf.exp(-1 / (quickFall * rate));
    this.slowRiseShare = 1 - Mathf.exp(-1 / (slowRise * rate));
    this.slowFallShare = 1 - Mathf.exp(-1 / (slowFall * rate));
  }

  clear(): void {
    this.quick = silence;
    this.slow = silence;
  }

  /** The factor for a sample of this size: 1, and up to `1 + 3 * amount` while something begins. */
  next(size: f32, amount: f32): f32 {
    const fallen = this.quick + this.quickFallShare * (size - this.quick);
    this.quick = max(silence, max(size, fallen));
    const share = this.quick > this.slow ? this.slowRiseShare : this.slowFallShare;
    this.slow += share * (this.quick - this.slow);
    const above = this.quick - rise * this.slow;
    return above > 0 ? 1 + amount * mostLift * (above / this.quick) : 1;
  }
}
