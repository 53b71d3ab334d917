import { clearFloats, copyFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocateFloats, closeInstance, freeInstance, openInstance } from '../kit/memory';
import { SpectralFrame } from '../kit/spectral-frame';
import { Factorization } from './factorization';

/** The number of frames that overlap at each sample. The model learns from every second frame. */
const overlap = 4;

/** The number of updates that find the activations of a frame once all bases are known. */
const frameUpdates = 4;

/** Writes `vectors` basis spectra of a sound, each with size / 2 + 1 values and a sum of 1. */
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
  const model = new Factorization(frames, bins, vectors, 0);
  const frame = new SpectralFrame(size, size / overlap);
  for (let i = 0; i < frames; i++) {
    frame.transform(samples, length, i * hop);
    frame.writeMagnitudes(model.spectrum(i));
  }
  model.begin();
  for (let i = 0; i < iterations; i++) model.iterate();
  for (let i = 0; i < vectors; i++) copyFloats(pointerTo(out, i * bins), model.basis(i), bins);
  freeInstance(closeInstance(model));
}

/**
 * Removes a learned sound in place. All other sound is modelled by `freeVectors` bases, which are learned here in as
 * many `iterations`. `strength` is the share that is removed, `reduction` the lowest gain of a bin in dB,
 * `sensitivity` a factor on the level of the learned sound. `suppression`, from 0, raises the gains to a higher power.
 * `speech` reduces less in the range of voices, the more so the louder other sound is there.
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
  // The first frame begins before the sound, so that the same number of frames covers every sample.
  const frames = (length + size) / hop;
  const learned = (frames + 1) / 2;
  const count = vectors + freeVectors;
  if (length <= 0) return;
  openInstance();
  const model = new Factorization(channels * learned, bins, count, vectors);
  const frame = new SpectralFrame(size, size / overlap);
  for (let channel = 0; channel < channels; channel++) {
    const sound = pointerTo(samples, channel * length);
    for (let i = 0; i < learned; i++) {
      frame.transform(sound, length, (2 * i + 1) * hop - size);
      frame.writeMagnitudes(model.spectrum(channel * learned + i));
    }
  }
  for (let i = 0; i < vectors; i++) copyFloats(model.basis(i), pointerTo(bases, i * bins), bins);
  model.begin();
  for (let i = 0; i < iterations; i++) model.iterate();

  const filter = new WienerFilter(model, size, vectors, count);
  filter.strength = strength;
  filter.minGain = <f32>Math.pow(10, reduction / 20);
  filter.sensitivity = sensitivity;
  filter.exponent = 1 + 2 * suppression;
  if (speech) filter.protectRange(<i32>((150 * size) / rate), <i32>((6000 * size) / rate));
  const cleaned = allocateFloats(length);
  for (let channel = 0; channel < channels; channel++) {
    const sound = pointerTo(samples, channel * length);
    clearFloats(cleaned, length);
    for (let i = 0; i < frames; i++) {
      const start = (i + 1) * hop - size;
      frame.transform(sound, length, start);
      filter.apply(frame, channel * learned + i / 2);
      frame.overlapAdd(cleaned, length, start);
    }
    copyFloats(sound, cleaned, length);
  }
  freeInstance(closeInstance(model));
}

/** Lowers each bin of a spectrum by the share of its power that the learned sound has. */
class WienerFilter {
  strength: f32 = 1;
  minGain: f32 = 0;
  sensitivity: f32 = 1;
  exponent: f32 = 1;
  private firstProtected: i32 = 0;
  private lastProtected: i32 = -1;

  private magnitudes: usize;
  private activations: usize;
  private learnedSound: usize;
  private otherSound: usize;

  constructor(
    private model: Factorization,
    private size: i32,
    private vectors: i32,
    private count: i32,
  ) {
    this.magnitudes = allocateFloats(model.row);
    this.learnedSound = allocateFloats(model.row);
    this.otherSound = allocateFloats(model.row);
    this.activations = allocateFloats(count);
  }

  /** Lowers the bins from `first` to `last` less while other sound is louder there than the learned one. */
  protectRange(first: i32, last: i32): void {
    this.firstProtected = first;
    this.lastProtected = min(last, this.size / 2);
  }

  /** `modelFrame`: the frame of the model whose activations to start from. */
  apply(frame: SpectralFrame, modelFrame: i32): void {
    const model = this.model;
    frame.writeMagnitudes(this.magnitudes);
    copyFloats(this.activations, model.activationsOf(modelFrame), this.count);
    // Updates are multiplicative, which can't raise an activation from 0.
    for (let i = 0; i < this.count; i++) setFloat(this.activations, i, floatAt(this.activations, i) + 1e-3);
    for (let i = 0; i < frameUpdates; i++) model.fit(this.magnitudes, this.activations);
    model.add(0, this.vectors, this.activations, this.learnedSound);
    model.add(this.vectors, this.count, this.activations, this.otherSound);

    const share = this.protectedShare();
    for (let bin = 0; bin <= this.size / 2; bin++) {
      const sound = floatAt(this.learnedSound, bin) * this.sensitivity;
      const other = floatAt(this.otherSound, bin);
      let gain = (other * other) / (sound * sound + other * other + 1e-12);
      const exponent =
        bin >= this.firstProtected && bin <= this.lastProtected ? this.exponent * (1 - share) : this.exponent;
      if (exponent != 1) gain = <f32>Math.pow(gain, exponent);
      gain = max(this.minGain, 1 - this.strength * (1 - gain));
      frame.scaleBin(bin, gain);
    }
  }

  private protectedShare(): f32 {
    let sound: f32 = 0;
    let other: f32 = 0;
    for (let bin = this.firstProtected; bin <= this.lastProtected; bin++) {
      sound += floatAt(this.learnedSound, bin);
      other += floatAt(this.otherSound, bin);
    }
    return other > sound ? (0.5 * (other - sound)) / other : 0;
  }
}
