/** The level is taken this often, in a second. */
export const levelsPerSecond: i32 = 100;

/** Speech is averaged over some words. */
const meanSeconds: f64 = 0.4;

/** What lies so far below speech is a pause between its sounds, in dB. With every second that it lasts, 20 dB more count. */
const pauseDepth: f64 = 16;
const pauseDepthPerSecond: f64 = 20;

/** Longer pauses are more than a breath. */
const breathSeconds: f64 = 0.3;

/** How loud somebody speaks, whatever pauses they make. */
export class SpeechLevel {
  private power: f64 = 0;
  private heard: i32 = 0;
  private pause: i32 = levelsPerSecond;

  restart(): void {
    this.power = 0;
    this.heard = 0;
    this.pause = levelsPerSecond;
  }

  /** In dB. */
  get level(): f64 {
    return 10 * Math.log10(this.power + 1e-20);
  }

  /** Seconds since the last sound of speech. */
  get pauseSeconds(): f64 {
    return <f64>this.pause / levelsPerSecond;
  }

  /** Takes in the level of the last moment. Below `floor` nothing is speech. */
  take(level: f64, floor: f64): void {
    const depth = pauseDepth + pauseDepthPerSecond * this.pauseSeconds;
    if (level < floor || (this.heard > 0 && level < this.level - depth)) {
      this.pause++;
      return;
    }
    // Somebody softer has taken over.
    if (level < this.level - pauseDepth && this.pauseSeconds > breathSeconds) this.heard = 0;
    this.pause = 0;
    this.heard++;
    const share = Math.max(1 / <f64>this.heard, 1 / (meanSeconds * levelsPerSecond));
    this.power += share * (Math.pow(10, level / 10) - this.power);
  }
}
