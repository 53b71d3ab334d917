import { clamp } from '../kit/clamp';
import { clickRemoverLatency, LiveClickRemover, maxLiveClick } from '../restoration/live-click-remover';
import { Effect } from './effect';

const threshold = 0;
const complexity = 1;

/**
 * Kind 136: detects and repairs clicks in real time. The threshold has the same scale as that of the other click
 * repairs. Complexity is the length of the longest click, in samples.
 */
export class ClickRemover extends Effect {
  private removers: StaticArray<LiveClickRemover>;

  constructor(rate: f32, channels: i32) {
    super(rate, channels);
    this.removers = new StaticArray<LiveClickRemover>(channels);
    for (let channel = 0; channel < channels; channel++) this.removers[channel] = new LiveClickRemover();
  }

  latency(): i32 {
    return clickRemoverLatency;
  }

  clear(): void {
    for (let channel = 0; channel < this.channels; channel++) this.removers[channel].clear();
  }

  render(samples: usize, stride: usize, frames: i32): void {
    const ratio: f32 = 2 + 0.2 * clamp(this.setting(threshold), 1, 100);
    const maxLength = <i32>clamp(this.setting(complexity), 1, <f32>maxLiveClick);
    for (let channel = 0; channel < this.channels; channel++) {
      this.removers[channel].process(samples + <usize>channel * stride, frames, ratio, maxLength);
    }
  }
}
