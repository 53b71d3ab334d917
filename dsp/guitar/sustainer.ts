import { pointerTo } from '../kit/floats';

const attackSeconds: f32 = 0.004;
const releaseSeconds: f32 = 0.16;

/** The level at which the sustainer neither lifts nor lowers: -14 dB, where a guitar plays. */
const restingPower: f32 = 0.02;

/** A guitar's compressor: it turns down what is loud and lifts what rings on, 4 to 1, with a wide knee. */
export class Sustainer {
  private power: f32 = 0;
  private attack: f32;
  private release: f32;
  /** How much of the power counts against the knee, which is at 1. */
  private weight: f32 = 0;
  private lift: f32 = 1;

  constructor(rate: f32) {
    this.attack = 1 - Mathf.exp(-1 / (attackSeconds * rate));
    this.release = 1 - Mathf.exp(-1 / (releaseSeconds * rate));
  }

  clear(): void {
    this.power = 0;
  }

  /** From 0, where nothing happens, to 1, where the knee lies at -40 dB. */
  set amount(share: f32) {
    this.weight = share * share * 10000;
    this.lift = 1 / compressed(restingPower * this.weight);
  }

  /** Changes both channels in place, by the louder one. */
  process(left: usize, right: usize, count: i32): void {
    const weight = this.weight;
    let power = this.power;
    for (const end = pointerTo(left, count); left < end; left += 4, right += 4) {
      const l = load<f32>(left);
      const r = load<f32>(right);
      const loudest = max(l * l, r * r);
      power += (loudest > power ? this.attack : this.release) * (loudest - power);
      const gain = this.lift * compressed(power * weight);
      store<f32>(left, l * gain);
      store<f32>(right, r * gain);
    }
    this.power = power < 1e-20 ? 0 : power;
  }
}

/** The gain for a power as a multiple of the knee's: (1 + power) ^ -3/8, which is 4 to 1 far above it. */
function compressed(power: f32): f32 {
  const fourth = sqrt<f32>(sqrt<f32>(1 + power));
  return 1 / (fourth * sqrt<f32>(fourth));
}
