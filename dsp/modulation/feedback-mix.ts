import { LinearRamp } from '../kit/linear-ramp';

/**
 * The dry and wet gains of a comb or all-pass with feedback. In equal parts, they cancel out completely where the
 * phases are opposite. More feedback sharpens the peaks at a constant loudness.
 */
export class FeedbackMix {
  dry: LinearRamp = new LinearRamp();
  wet: LinearRamp = new LinearRamp();

  /** `mix` is between 0 and 1 and `feedback` between -1 and 1, all exclusive. `level` is a factor for both gains. */
  rampTo(mix: f32, feedback: f32, level: f32, atOnce: bool): void {
    const rest: f32 = 1 - mix;
    const power = rest * rest + mix * mix;
    const resonantPower = rest * rest + (mix * mix * (1 + feedback)) / (1 - feedback);
    const scale = level * Mathf.sqrt(power / resonantPower);
    this.dry.rampTo(scale * rest, atOnce);
    this.wet.rampTo(scale * mix * (1 + feedback), atOnce);
  }
}
