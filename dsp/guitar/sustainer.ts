import { pointerTo } from '../kit/floats';

const attackSeconds: f32 = 0.004;
const releaseSeconds: f32 = 0.16;

/** The power at which the gain is 1: -14 dB, the usual level of a guitar. */
const unityPower: f32 = 0.02;

/** A guitar compressor with a ratio of 4 to 1 and a soft knee. Lifts decaying notes. */
export class Sustainer {
  private power: f32 = 0;
  private attack: f32;
  private release: f32;
  /** The gain of the power before the knee, which is at 1. */
  private inputGain: f32 = 0;
  private makeupGain: f32 = 1;

  constructor(rate: f32) {
    this.attack = 1 - Mathf.exp(-1 / (attackSeconds * rate));
    this.release = 1 - Mathf.exp(-1 / (releaseSeconds * rate));
  }

  clear(): void {
    this.power = 0;
  }

  /** Sets the amount from 0, which is off, to 1, where the knee is at -40 dB. */
  set amount(value: f32) {
    this.inputGain = value * value * 10000;
    this.makeupGain = 1 / compressionGain(unityPower * this.inputGain);
  }

  /** Processes both channels in place. The louder one sets the gain. */
  process(left: usize, right: usize, count: i32): void {
    const inputGain = this.inputGain;
    let power = this.power;
    for (const end = pointerTo(left, count); left < end; left += 4, right += 4) {
      const l = load<f32>(left);
      const r = load<f32>(right);
      const loudest = max(l * l, r * r);
      power += (loudest > power ? this.attack : this.release) * (loudest - power);
      const gain = this.makeupGain * compressionGain(power * inputGain);
      store<f32>(left, l * gain);
      store<f32>(right, r * gain);
    }
    this.power = power < 1e-20 ? 0 : power;
  }
}

/** Returns the gain for a power relative to the knee: (1 + power) ^ -3/8, which approaches 4 to 1. */
function compressionGain(power: f32): f32 {
  const fourth = sqrt<f32>(sqrt<f32>(1 + power));
  return 1 / (fourth * sqrt<f32>(fourth));
}
