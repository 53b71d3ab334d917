import { FilterDesign } from '../kit/filter-design';
import { Gain } from '../kit/gain';
import { PauseExpander } from '../kit/pause-expander';
import { Sections } from '../kit/sections';
import { Effect } from './effect';

/** The base of equalizers and filters: sections in series, and a gain. */
export abstract class FilterEffect extends Effect {
  protected design: FilterDesign;
  protected sections: Sections;
  /** For Ultra-Quiet: attenuates the noise of pauses, which boosts would raise. */
  protected pauseExpander: PauseExpander;
  protected level: Gain = new Gain();

  constructor(rate: f32, channels: i32, sections: i32) {
    super(rate, channels);
    this.design = new FilterDesign(rate);
    this.sections = new Sections(sections);
    this.pauseExpander = new PauseExpander(rate);
  }

  clear(): void {
    this.sections.clear();
    this.pauseExpander.clear();
  }

  render(samples: usize, stride: usize, frames: i32): void {
    const other = this.channels > 1 ? samples + stride : samples;
    this.sections.process(samples, other, frames);
    this.level.applyToChannels(samples, stride, this.channels, frames);
    this.pauseExpander.apply(samples, other, frames);
  }
}
