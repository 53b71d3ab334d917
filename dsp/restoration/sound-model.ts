import { clearFloats, copyFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats, closeInstance, freeInstance, openInstance } from '../kit/memory';
import { SpectralFrame } from '../kit/spectral-frame';
import { Mixture } from './mixture';

/** Frames over each sample. Parts are learned from every second one. */
const overlap = 4;

/** How often the levels of a frame are brought nearer to its spectrum once the parts are known. */
const fittings = 4;

/** Writes `vectors` spectra that make up a sound, each of size / 2 + 1 values that add up to 1. */
export function rs_sound_learn(
  samples: usize,
  length: i32,
  size: i32,
  vectors: i32,
  iterations: i32,
  out: usize,
): void {
  const bins = size / 2 + 1;
  clearFloats(out, vectors * bins);
  const hop = (2 * size) / overlap;
  const frames = (length - size) / hop + 1;
  if (length < size) return;
  openInstance();
  const mixture = new Mixture(frames, bins, vectors, 0);
  const frame = new SpectralFrame(size, size / overlap);
  for (let i = 0; i < frames; i++) {
    frame.take(samples, length, i * hop);
    frame.writeSizes(mixture.spectrum(i));
  }
  mixture.begin();
  for (let i = 0; i < iterations; i++) mixture.improve();
  for (let i = 0; i < vectors; i++) copyFloats(pointerTo(out, i * bins), mixture.part(i), bins);
  freeInstance(closeInstance(mixture));
}

/**
 * Removes a sound that has been learned, in place. All else is taken for a mixture of `freeVectors` spectra, which are
 * learned here in as many `iterations`. `strength` is the share that is removed, `reduction` the most that a bin is
 * lowered by, in dB. `sensitivity` is how much louder than found the sound counts, and `suppression` lowers further
 * what is lowered. `speech` spares the voice: the louder it is, the less its range is lowered.
 */
export function rs_sound_remove(
  samples: usize,
  channels: i32,
  length: i32,
  size: i32,
  bases: usize,
  vectors: i32,
  freeVectors: i32,
  iterations: i32,
  strength: f32,
  reduction: f32,
  sensitivity: f32,
  speech: i32,
  rate: f64,
  suppression: f32,
): void {
  const bins = size / 2 + 1;
  const hop = size / overlap;
  // The first frame begins before the sound, so that all samples lie under as many.
  const frames = (length + size) / hop;
  const learned = (frames + 1) / 2;
  const count = vectors + freeVectors;
  if (length <= 0) return;
  openInstance();
  const mixture = new Mixture(channels * learned, bins, count, vectors);
  const frame = new SpectralFrame(size, size / overlap);
  for (let channel = 0; channel < channels; channel++) {
    const sound = pointerTo(samples, channel * length);
    for (let i = 0; i < learned; i++) {
      frame.take(sound, length, (2 * i + 1) * hop - size);
      frame.writeSizes(mixture.spectrum(channel * learned + i));
    }
  }
  for (let i = 0; i < vectors; i++) copyFloats(mixture.part(i), pointerTo(bases, i * bins), bins);
  mixture.begin();
  for (let i = 0; i < iterations; i++) mixture.improve();

  const removal = new Removal(mixture, size, vectors, count);
  removal.strength = strength;
  removal.least = <f32>Math.pow(10, reduction / 20);
  removal.sensitivity = sensitivity;
  removal.power = 1 + 2 * suppression;
  if (speech) removal.spare(<i32>((150 * size) / rate), <i32>((6000 * size) / rate));
  const cleaned = allocateFloats(length);
  for (let channel = 0; channel < channels; channel++) {
    const sound = pointerTo(samples, channel * length);
    clearFloats(cleaned, length);
    for (let i = 0; i < frames; i++) {
      const start = (i + 1) * hop - size;
      frame.take(sound, length, start);
      removal.apply(frame, channel * learned + i / 2);
      frame.add(cleaned, length, start);
    }
    copyFloats(sound, cleaned, length);
  }
  freeInstance(closeInstance(mixture));
}

/** Lowers each bin of a spectrum by the share that the learned sound has in it. */
class Removal {
  strength: f32 = 1;
  least: f32 = 0;
  sensitivity: f32 = 1;
  power: f32 = 1;
  private firstSpared: i32 = 0;
  private lastSpared: i32 = -1;

  private sizes: usize;
  private levels: usize;
  private sound: usize;
  private rest: usize;

  constructor(
    private mixture: Mixture,
    private size: i32,
    private vectors: i32,
    private count: i32,
  ) {
    this.sizes = allocateFloats(mixture.row);
    this.sound = allocateFloats(mixture.row);
    this.rest = allocateFloats(mixture.row);
    this.levels = allocateFloats(count);
  }

  /** Lowers the bins from `first` to `last` less where something else than the sound is louder. */
  spare(first: i32, last: i32): void {
    this.firstSpared = first;
    this.lastSpared = min(last, this.size / 2);
  }

  /** `known` is a frame of the mixture at about the same time. */
  apply(frame: SpectralFrame, known: i32): void {
    const mixture = this.mixture;
    frame.writeSizes(this.sizes);
    copyFloats(this.levels, mixture.frameLevels(known), this.count);
    // A part that was silent then may sound now.
    for (let i = 0; i < this.count; i++) setFloat(this.levels, i, floatAt(this.levels, i) + 1e-3);
    for (let i = 0; i < fittings; i++) mixture.fit(this.sizes, this.levels);
    mixture.add(0, this.vectors, this.levels, this.sound);
    mixture.add(this.vectors, this.count, this.levels, this.rest);

    const spared = this.sparedShare();
    for (let bin = 0; bin <= this.size / 2; bin++) {
      const sound = floatAt(this.sound, bin) * this.sensitivity;
      const rest = floatAt(this.rest, bin);
      let gain = (rest * rest) / (sound * sound + rest * rest + 1e-12);
      const power =
        bin >= this.firstSpared && bin <= this.lastSpared ? this.power * (1 - spared) : this.power;
      if (power != 1) gain = <f32>Math.pow(gain, power);
      gain = max(this.least, 1 - this.strength * (1 - gain));
      frame.scaleBin(bin, gain);
    }
  }

  private sparedShare(): f32 {
    let sound: f32 = 0;
    let rest: f32 = 0;
    for (let bin = this.firstSpared; bin <= this.lastSpared; bin++) {
      sound += floatAt(this.sound, bin);
      rest += floatAt(this.rest, bin);
    }
    return rest > sound ? (0.5 * (rest - sound)) / rest : 0;
  }
}
