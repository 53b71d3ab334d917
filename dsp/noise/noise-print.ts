import { powersToDecibels } from '../kit/decibels';
import { floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { OverlapAdd } from '../kit/overlap-add';
import { PrefixSums } from '../kit/prefix-sums';

const header = 4;
const maxSize = 65536;

/** A bin is a tone if its level exceeds the mean around it by more than this, in dB. */
const toneHeight: f32 = 7;
const toneNeighbours = 12;
/** The leakage of a tone: its power in a bin, as a share of that in the previous one. */
const toneLeakage: f32 = 0.15;
/** Bins on each side over which the noise is averaged: a short capture has random peaks. */
const averagedBins = 3;

/**
 * Reads noise prints: FFT size, number of channels, sample rate, number of bins, then the power of each bin, channel
 * by channel. Converts them to frames of any size and rate: wider bins contain more of the noise, but the same power
 * of a tone.
 */
export class NoisePrintReader {
  /** The powers of the noise without tones, and of the tones alone. */
  private noise: usize = allocateFloats(maxSize / 2 + 4);
  private tones: usize = allocateFloats(maxSize / 2 + 4);
  private sums: PrefixSums = new PrefixSums(maxSize / 2 + 1);

  /** Writes the power of a channel's noise in each bin of `frames`. */
  write(out: usize, frames: OverlapAdd, rate: f32, print: usize, channel: i32): void {
    const size = floatAt(print, 0);
    const printRate = floatAt(print, 2);
    const bins = <i32>floatAt(print, 3);
    const row = header + min(channel, <i32>floatAt(print, 1) - 1) * bins;
    this.separateTones(pointerTo(print, row), bins);

    const scale = (rate * size) / (<f32>frames.synthesisLength * printRate);
    const step = (rate * size) / (<f32>frames.size * printRate);
    const radius = <i32>(step / 2);
    let leakage: f32 = 0;
    for (let bin = 0; bin < frames.bins; bin++) {
      // Above the range of the print, its last bin is repeated.
      const position = min(bins - 1, <i32>nearest(<f32>bin * step));
      leakage = max(leakage * toneLeakage, this.peakToneNear(position, radius, bins));
      setFloat(out, bin, max(leakage, this.sums.mean(position, max(averagedBins, radius)) * scale));
    }
    for (let bin = frames.bins - 1; bin >= 0; bin--) {
      const position = min(bins - 1, <i32>nearest(<f32>bin * step));
      leakage = max(leakage * toneLeakage, this.peakToneNear(position, radius, bins));
      setFloat(out, bin, max(leakage, floatAt(out, bin)));
    }
  }

  /** Separates tones from noise. */
  private separateTones(powers: usize, bins: i32): void {
    for (let bin = 0; bin < bins; bin += 4) {
      v128.store(pointerTo(this.tones, bin), powersToDecibels(v128.load(pointerTo(powers, bin))));
    }
    this.sums.load(this.tones, bins);
    for (let bin = 0; bin < bins; bin++) {
      const mean = this.sums.mean(bin, toneNeighbours);
      const isTone = floatAt(this.tones, bin) > mean + toneHeight;
      const power = floatAt(powers, bin);
      setFloat(this.noise, bin, isTone ? <f32>Math.pow(10, mean / 10) : power);
      setFloat(this.tones, bin, isTone ? power : 0);
    }
    this.sums.load(this.noise, bins);
  }

  private peakToneNear(position: i32, radius: i32, bins: i32): f32 {
    let power: f32 = 0;
    const end = min(bins, position + radius + 1);
    for (let bin = max(0, position - radius); bin < end; bin++) power = max(power, floatAt(this.tones, bin));
    return power;
  }
}

/** Whether a table of `length` floats is a valid print. */
export function isNoisePrint(print: usize, length: i32): bool {
  if (length < header) return false;
  const size = floatAt(print, 0);
  const channels = floatAt(print, 1);
  const bins = floatAt(print, 3);
  const isValid =
    size >= 32 && size <= <f32>maxSize && bins == size / 2 + 1 && channels >= 1 && floatAt(print, 2) > 0;
  return isValid && <f32>length >= <f32>header + channels * bins;
}
