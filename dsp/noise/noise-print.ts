import { powersToDecibels } from '../kit/decibels';
import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { OverlapAdd } from '../kit/overlap-add';
import { RunningSums } from '../kit/running-sums';

const header = 4;
const largestSize = 65536;

/** By how much a bin of the print stands out from those around it when it holds a tone, in dB. */
const toneHeight: f32 = 7;
const toneNeighbours = 12;
/** What a tone has of its power from one bin to the next, away from it. */
const toneSlope: f32 = 0.15;
/** Over how many bins to either side the print of steady noise is evened out: a short capture is a rough one. */
const evenness = 3;

/**
 * Reads noise prints: a size, a count of channels, a rate and a count of bins, and then the power in each bin of each
 * channel. Frames of another size or rate than the print's share the same noise among more or fewer bins, while the
 * level of a tone in it stays.
 */
export class NoisePrintReader {
  /** The print's noise without its tones, and its tones without the noise. */
  private steady: usize = allocateFloats(largestSize / 2 + 4);
  private tones: usize = allocateFloats(largestSize / 2 + 4);
  private sums: RunningSums = new RunningSums(largestSize / 2 + 1);

  /** Writes the power of a channel's noise in each bin of `frames`. */
  write(out: usize, frames: OverlapAdd, rate: f32, print: usize, channel: i32): void {
    const size = floatAt(print, 0);
    const printRate = floatAt(print, 2);
    const bins = <i32>floatAt(print, 3);
    const row = header + min(channel, <i32>floatAt(print, 1) - 1) * bins;
    this.divide(pointerTo(print, row), bins);

    const scale = (rate * size) / (<f32>frames.span * printRate);
    const step = (rate * size) / (<f32>frames.size * printRate);
    const reach = <i32>(step / 2);
    let slope: f32 = 0;
    for (let bin = 0; bin < frames.bins; bin++) {
      // Above what the print knows, its last bin goes on.
      const place = min(bins - 1, <i32>nearest(<f32>bin * step));
      slope = max(slope * toneSlope, this.toneNear(place, reach, bins));
      setFloat(out, bin, max(slope, this.sums.mean(place, max(evenness, reach)) * scale));
    }
    for (let bin = frames.bins - 1; bin >= 0; bin--) {
      const place = min(bins - 1, <i32>nearest(<f32>bin * step));
      slope = max(slope * toneSlope, this.toneNear(place, reach, bins));
      setFloat(out, bin, max(slope, floatAt(out, bin)));
    }
  }

  /** Tells tones from the noise around them. */
  private divide(powers: usize, bins: i32): void {
    for (let bin = 0; bin < bins; bin += 4) {
      v128.store(pointerTo(this.tones, bin), powersToDecibels(v128.load(pointerTo(powers, bin))));
    }
    this.sums.take(this.tones, bins);
    for (let bin = 0; bin < bins; bin++) {
      const usual = this.sums.mean(bin, toneNeighbours);
      const isTone = floatAt(this.tones, bin) > usual + toneHeight;
      const power = floatAt(powers, bin);
      setFloat(this.steady, bin, isTone ? <f32>Math.pow(10, usual / 10) : power);
      setFloat(this.tones, bin, isTone ? power : 0);
    }
    this.sums.take(this.steady, bins);
  }

  private toneNear(place: i32, reach: i32, bins: i32): f32 {
    let power: f32 = 0;
    const end = min(bins, place + reach + 1);
    for (let bin = max(0, place - reach); bin < end; bin++) power = max(power, floatAt(this.tones, bin));
    return power;
  }
}

/** Whether a table of `length` floats holds what it says. */
export function isNoisePrint(print: usize, length: i32): bool {
  if (length < header) return false;
  const size = floatAt(print, 0);
  const channels = floatAt(print, 1);
  const bins = floatAt(print, 3);
  const sound =
    size >= 32 && size <= <f32>largestSize && bins == size / 2 + 1 && channels >= 1 && floatAt(print, 2) > 0;
  return sound && <f32>length >= <f32>header + channels * bins;
}
