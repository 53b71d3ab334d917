import { MultiTapDelay } from './multi-tap-delay';

/** The number of taps that a slow attack consists of. */
const attackTaps: i32 = 64;

/** The pre-delay of a reverb, and its attack: a dense series of taps with growing gains. */
export class PreDelay {
  private taps: MultiTapDelay;
  private delay: i32 = -1;
  private attack: i32 = 0;
  private targetDelay: i32 = 0;
  private targetAttack: i32 = 0;

  /**
   * The longest times are in seconds. `latency` is that of the effects that follow, in frames, and is subtracted from
   * the delay.
   */
  constructor(
    private rate: f32,
    maxDelay: f32,
    maxAttack: f32,
    private latency: i32 = 0,
  ) {
    this.taps = new MultiTapDelay(2, <i32>((maxDelay + maxAttack) * rate), attackTaps);
  }

  clear(): void {
    this.taps.clear();
    this.delay = -1;
  }

  /** Sets the delay before the reverberation begins and the time in which it builds up, in seconds. */
  set(delay: f32, attack: f32): void {
    this.targetDelay = max(0, <i32>(delay * this.rate + 0.5) - this.latency);
    this.targetAttack = <i32>(attack * this.rate);
  }

  /** Processes a piece of both channels in place. */
  process(left: usize, right: usize): void {
    const steady = this.delay == this.targetDelay && this.attack == this.targetAttack;
    if (!steady && this.taps.steady) this.updateTaps();
    this.taps.write(0, left);
    this.taps.write(1, right);
    this.taps.read(left, right);
  }

  private updateTaps(): void {
    this.delay = this.targetDelay;
    this.attack = this.targetAttack;
    this.taps.beginTaps();
    const count = this.attack > 0 ? attackTaps : 1;
    // Random times and signs avoid a comb filter.
    let state: u32 = 12345;
    for (let i = 0; i < count; i++) {
      for (let channel = 0; channel < 2; channel++) {
        state = state * 1664525 + 1013904223;
        const part = (<f32>i + <f32>(state >> 8) / <f32>(1 << 24)) / <f32>attackTaps;
        const sign: f32 = state & 128 ? 1 : -1;
        const gain = count == 1 ? <f32>1 : sign * Mathf.sqrt((2 * part) / <f32>count);
        const late = count == 1 ? 0 : <i32>(part * <f32>this.attack);
        this.taps.add(channel, channel, this.delay + late, gain);
      }
    }
  }
}
