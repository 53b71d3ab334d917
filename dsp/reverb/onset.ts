import { TapBank } from './tap-bank';

/** Over how many echoes a slow onset spreads. */
const echoes: i32 = 64;

/** What comes before the reverberation: silence, and then an onset that builds up in many small steps. */
export class Onset {
  private taps: TapBank;
  private delay: i32 = -1;
  private rise: i32 = 0;
  private wantedDelay: i32 = 0;
  private wantedRise: i32 = 0;

  /** Both times in seconds. What follows may itself be `lag` frames late: no onset comes earlier. */
  constructor(
    private rate: f32,
    longestDelay: f32,
    longestRise: f32,
    private lag: i32 = 0,
  ) {
    this.taps = new TapBank(2, <i32>((longestDelay + longestRise) * rate), echoes);
  }

  clear(): void {
    this.taps.clear();
    this.delay = -1;
  }

  /** In seconds: how late the reverberation begins, and how long it grows. */
  set(delay: f32, rise: f32): void {
    this.wantedDelay = max(0, <i32>(delay * this.rate + 0.5) - this.lag);
    this.wantedRise = <i32>(rise * this.rate);
  }

  /** Changes a piece of either channel in place. */
  process(left: usize, right: usize): void {
    const steady = this.delay == this.wantedDelay && this.rise == this.wantedRise;
    if (!steady && this.taps.steady) this.build();
    this.taps.write(0, left);
    this.taps.write(1, right);
    this.taps.read(left, right);
  }

  private build(): void {
    this.delay = this.wantedDelay;
    this.rise = this.wantedRise;
    this.taps.retune();
    const count = this.rise > 0 ? echoes : 1;
    // Steps at uneven times, with signs that follow no pattern, keep a colour of their own away.
    let state: u32 = 12345;
    for (let i = 0; i < count; i++) {
      for (let channel = 0; channel < 2; channel++) {
        state = state * 1664525 + 1013904223;
        const part = (<f32>i + <f32>(state >> 8) / <f32>(1 << 24)) / <f32>echoes;
        const sign: f32 = state & 128 ? 1 : -1;
        const gain = count == 1 ? <f32>1 : sign * Mathf.sqrt((2 * part) / <f32>count);
        const late = count == 1 ? 0 : <i32>(part * <f32>this.rise);
        this.taps.add(channel, channel, this.delay + late, gain);
      }
    }
  }
}
