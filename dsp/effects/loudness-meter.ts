import { floatAt, peakOf, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { PeakHold } from '../levels/peak-hold';
import { LoudnessMeter as Meter, silence } from '../loudness/meter';
import { Effect } from './effect';

/** The indices of the measured values. */
const integrated = 0;
const range = 1;
const momentary = 2;
const shortTerm = 3;
const maxMomentary = 4;
const maxShortTerm = 5;
const truePeaks = 6;

/** Kind 94: measures the loudness since the last reset. Doesn't change the sound. */
export class LoudnessMeter extends Effect {
  private meter: Meter = new Meter(this.rate, this.channels);
  private results: usize = allocateFloats(truePeaks + 2 * this.channels);
  private leftPeak: PeakHold = new PeakHold(0);
  private rightPeak: PeakHold = new PeakHold(0);

  clear(): void {
    this.meter.restart();
    this.leftPeak.restart();
    this.rightPeak.restart();
  }

  render(samples: usize, stride: usize, frames: i32): void {
    this.meter.push(samples, stride, frames);
    this.leftPeak.add(peakOf(samples, frames));
    this.rightPeak.add(peakOf(samples + this.right * stride, frames));
  }

  /**
   * Momentary, short-term and integrated loudness and the loudness range, both true peaks, the highest momentary and
   * short-term loudness, the seconds measured, and both sample peaks since the last readout.
   */
  readout(out: usize): i32 {
    this.meter.write(this.results);
    setFloat(out, 0, this.loudness(momentary));
    setFloat(out, 1, this.loudness(shortTerm));
    setFloat(out, 2, this.loudness(integrated));
    setFloat(out, 3, floatAt(this.results, range));
    setFloat(out, 4, floatAt(this.results, truePeaks));
    setFloat(out, 5, floatAt(this.results, truePeaks + <i32>this.right));
    setFloat(out, 6, this.loudness(maxMomentary));
    setFloat(out, 7, this.loudness(maxShortTerm));
    setFloat(out, 8, <f32>this.meter.seconds);
    setFloat(out, 9, this.leftPeak.read());
    setFloat(out, 10, this.rightPeak.read());
    return 11;
  }

  /** The channel on the right: the second, if there is one. */
  private get right(): usize {
    return this.channels > 1 ? 1 : 0;
  }

  private loudness(index: i32): f32 {
    const loudness = floatAt(this.results, index);
    return loudness == silence ? -Infinity : loudness;
  }
}
