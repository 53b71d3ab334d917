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
    const dryShare: f32 = 1 - mix;
    const power = dryShare * dryShare + mix * mix;
    const resonantPower = dryShare * dryShare + (mix * mix * (1 + feedback)) / (1 - feedback);
    const scale = level * Mathf.sqrt(power / resonantPower);
    this.dry.rampTo(scale * dryShare, atOnce);
    this.wet.rampTo(scale * mix * (1 + feedback), atOnce);
  }
}
