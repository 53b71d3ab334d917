/** The rate at which levels are given. */
export const levelsPerSecond: i32 = 100;

/** The time constant of the average: some words. */
const meanSeconds: f64 = 0.4;

/** The distance of pauses below the level of speech, in dB. It grows with their length. */
export const pauseDepth: f64 = 16;
const pauseDepthPerSecond: f64 = 20;

/** The longest pause for breath. */
const breathSeconds: f64 = 0.3;

/** Measures the level of speech without its pauses. */
export class SpeechLevel {
  private power: f64 = 0;
  private speechCount: i32 = 0;
  private pauseCount: i32 = levelsPerSecond;

  restart(): void {
    this.power = 0;
    this.speechCount = 0;
    this.pauseCount = levelsPerSecond;
  }

  /** In dB. */
  get level(): f64 {
    return 10 * Math.log10(this.power + 1e-20);
  }

  /** Whether the current speaker has been measured for a second. No breath lasts that long. */
  get isKnown(): bool {
    return this.speechCount >= levelsPerSecond;
  }

  /** Seconds since the last sound of speech. */
  get pauseSeconds(): f64 {
    return <f64>this.pauseCount / levelsPerSecond;
  }

  /** Adds a level, in dB. Speech is never below `floor`. */
  add(level: f64, floor: f64): void {
    const depth = pauseDepth + pauseDepthPerSecond * this.pauseSeconds;
    if (level < floor || (this.speechCount > 0 && level < this.level - depth)) {
      this.pauseCount++;
      return;
    }
    // A softer speaker has taken over.
    if (level < this.level - pauseDepth && this.pauseSeconds > breathSeconds) this.speechCount = 0;
    this.pauseCount = 0;
    this.speechCount++;
    const smoothing = Math.max(1 / <f64>this.speechCount, 1 / (meanSeconds * levelsPerSecond));
    this.power += smoothing * (Math.pow(10, level / 10) - this.power);
  }
}
