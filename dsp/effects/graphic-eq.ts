import { clamp } from '../kit/clamp';
import { floatAt, setFloat } from '../kit/floats';
import { GraphicGains } from '../kit/graphic-gains';
import { allocateFloats } from '../kit/memory';
import { FilterEffect } from './filter-effect';

const masterGain = 0;
const accuracy = 1;
const firstBand = 2;

const octaves = memory.data<f32>([31.5, 63, 125, 250, 500, 1000, 2000, 4000, 8000, 16000]);
const halfOctaves = memory.data<f32>([
  22.4, 31.5, 45, 63, 90, 125, 180, 250, 355, 500, 710, 1000, 1400, 2000, 2800, 4000, 5600, 8000, 11200,
  16000,
]);
const thirdOctaves = memory.data<f32>([
  25, 31.5, 40, 50, 63, 80, 100, 125, 160, 200, 250, 315, 400, 500, 630, 800, 1000, 1250, 1600, 2000, 2500,
  3150, 4000, 5000, 6300, 8000, 10000, 12500, 16000, 20000,
]);

/** Kinds 11, 12 and 13: bells at 10, 20 or 30 fixed frequencies. */
export class GraphicEq extends FilterEffect {
  private centers: usize;
  private q: f64;
  private gains: GraphicGains;
  private sliders: usize = allocateFloats(30);

  constructor(
    rate: f32,
    channels: i32,
    private bands: i32,
  ) {
    super(rate, channels, bands);
    const centers = bands == 10 ? octaves : bands == 20 ? halfOctaves : thirdOctaves;
    const spacing = Math.pow(2, 10 / <f64>bands);
    const q = Math.sqrt(spacing) / (spacing - 1);
    this.gains = new GraphicGains(rate, centers, bands, q);
    this.centers = centers;
    this.q = q;
  }

  tune(step: i32): void {
    this.level.rampToDecibels(clamp(this.value(masterGain), -50, 50), step);
    for (let i = 0; i < this.bands; i++) {
      setFloat(this.sliders, i, clamp(this.setting(firstBand + i), -24, 24));
    }
    this.gains.update(this.sliders);
    const gains = this.isOn(accuracy) ? this.gains.gains : this.sliders;
    for (let i = 0; i < this.gains.bandCount; i++) {
      const center = floatAt(this.centers, i);
      this.design.constantQBell(this.sections.at(i), center, this.q, floatAt(gains, i), this.rampFrames);
    }
  }
}
