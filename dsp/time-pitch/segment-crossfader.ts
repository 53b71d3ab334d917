import { RealFft } from '../kit/fft';
import {
  addFloats,
  clearFloats,
  copyFloats,
  floatAt,
  multiplyFloats,
  pointerTo,
  setFloat,
} from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { smoothstep } from '../kit/smoothstep';
import { dotProduct } from './correlation';
import { StreamBuffer } from './stream-buffer';

/**
 * The distance between the nodes at which noise is measured, in bins: about 350 Hz. Values between them are
 * interpolated.
 */
const nodeBins = 8;

/**
 * Around a node, segments are tonal if they correlate by at least `tonalCorrelation`, and noise up to
 * `noiseCorrelation`.
 */
const tonalCorrelation: f32 = 0.7;
const noiseCorrelation: f32 = 0.3;

/**
 * Crossfades two segments of a signal. Their correlated part, such as the pulses of a voice, continues as one. The rest
 * is noise, which needs more gain. If the same noise was audible a moment ago, its phases are randomized, since
 * repeated noise buzzes.
 */
export class SegmentCrossfader {
  /** Whether the noise of the current segment has random phases. */
  isDecorrelated: bool = false;
  private wasDecorrelated: bool = false;
  private fft: RealFft;
  private bins: i32;
  private nodes: i32;
  /** The samples of a frame before and after the crossfade, where its window fades. */
  private margin: i32;
  private window: usize;
  /** The gains of both segments during the crossfade, and the additional gain of noise. */
  private fadeOut: usize;
  private fadeIn: usize;
  private noiseMakeup: usize;
  /** The share of noise in each bin. */
  private noiseShares: usize;
  /** The phase rotations of the current segment and of the previous one: real and imaginary parts. */
  private rotations: usize;
  private previousRotations: usize;
  /** The spectra of both segments, for each channel. */
  private spectra: usize;
  private work: usize;
  private from: i64 = 0;
  private to: i64 = 0;
  private previous: usize;
  private signal: usize;
  private seed: u32 = 1;

  constructor(
    private input: StreamBuffer,
    private firstChannel: i32,
    private channels: i32,
    /** The length of a crossfade, in samples. */
    private hop: i32,
  ) {
    let size = 64;
    while (size < 2 * hop) size *= 2;
    this.fft = new RealFft(size);
    this.bins = size / 2 + 1;
    this.nodes = size / 2 / nodeBins + 1;
    this.margin = (size - hop) / 2;
    this.window = allocateFloats(size);
    for (let i = 0; i < size; i++) {
      const distance = <f64>(min(i, size - 1 - i) + 1) / this.margin;
      setFloat(this.window, i, <f32>(0.5 - 0.5 * Math.cos(Math.PI * Math.min(1, distance))));
    }
    this.fadeOut = allocateFloats(hop);
    this.fadeIn = allocateFloats(hop);
    this.noiseMakeup = allocateFloats(hop);
    for (let i = 0; i < hop; i++) {
      const progress = (<f32>i + 0.5) / <f32>hop;
      const newGain = smoothstep(progress);
      const oldGain: f32 = 1 - newGain;
      setFloat(this.fadeOut, i, oldGain);
      setFloat(this.fadeIn, i, newGain);
      setFloat(this.noiseMakeup, i, <f32>1 / sqrt(newGain * newGain + oldGain * oldGain) - 1);
    }
    this.noiseShares = allocateFloats(size);
    this.rotations = allocateFloats(2 * size);
    this.previousRotations = allocateFloats(2 * size);
    this.spectra = allocateFloats(4 * channels * size);
    this.work = allocateFloats(2 * size);
    this.previous = allocateFloats(size);
    this.signal = allocateFloats(size);
  }

  /**
   * Prepares the crossfade between the segments at two positions. With `isDecorrelated`, the noise of the second one
   * gets random phases. If both positions are the same, noise with random phases returns to its own.
   */
  begin(from: i64, to: i64, isDecorrelated: bool): void {
    this.from = from;
    this.to = to;
    for (let channel = 0; channel < this.channels; channel++) {
      this.transform(from, channel, this.spectrum(channel, 0));
      if (to != from) this.transform(to, channel, this.spectrum(channel, 1));
    }
    if (to != from) this.measureNoise();
    const rotations = this.previousRotations;
    this.previousRotations = this.rotations;
    this.rotations = rotations;
    this.wasDecorrelated = this.isDecorrelated;
    this.isDecorrelated = isDecorrelated;
    if (isDecorrelated) this.randomizePhases();
  }

  /** Writes a channel of the crossfade. */
  write(channel: i32, target: usize): void {
    const hop = this.hop;
    const size = this.fft.size;
    this.renderSegment(
      channel,
      0,
      this.from,
      this.wasDecorrelated ? this.previousRotations : 0,
      this.previous,
    );
    this.renderSegment(channel, 1, this.to, this.isDecorrelated ? this.rotations : 0, target);
    multiplyFloats(this.previous, this.fadeOut, hop);
    multiplyFloats(target, this.fadeIn, hop);
    addFloats(target, this.previous, hop);
    // Uncorrelated noise would be too quiet in the middle of the crossfade.
    const middle = pointerTo(this.signal, this.margin);
    clearFloats(this.signal, size);
    copyFloats(middle, target, hop);
    multiplyFloats(middle, this.noiseMakeup, hop);
    const re = this.work;
    const im = pointerTo(this.work, size);
    this.fft.forward(this.signal, re, im);
    multiplyFloats(re, this.noiseShares, this.bins);
    multiplyFloats(im, this.noiseShares, this.bins);
    this.fft.inverse(re, im, this.signal);
    addFloats(target, middle, hop);
  }

  /** Writes one of the segments, with its phases rotated unless `rotations` is 0. */
  private renderSegment(channel: i32, segment: i32, position: i64, rotations: usize, target: usize): void {
    if (!rotations) {
      this.input.copy(target, this.firstChannel + channel, position, this.hop);
      return;
    }
    const size = this.fft.size;
    const spectrum = this.spectrum(channel, segment);
    const imaginary = pointerTo(0, size);
    for (let i: usize = 0, end = pointerTo(0, this.bins); i < end; i += 16) {
      const re = v128.load(spectrum + i);
      const im = v128.load(spectrum + imaginary + i);
      const cos = v128.load(rotations + i);
      const sin = v128.load(rotations + imaginary + i);
      v128.store(this.work + i, f32x4.sub(f32x4.mul(re, cos), f32x4.mul(im, sin)));
      v128.store(this.work + imaginary + i, f32x4.add(f32x4.mul(re, sin), f32x4.mul(im, cos)));
    }
    this.fft.inverse(this.work, pointerTo(this.work, size), this.signal);
    copyFloats(target, pointerTo(this.signal, this.margin), this.hop);
  }

  /** The address of the real parts. The imaginary ones follow `size` floats later. */
  private spectrum(channel: i32, segment: i32): usize {
    return pointerTo(this.spectra, (2 * channel + segment) * 2 * this.fft.size);
  }

  private transform(position: i64, channel: i32, spectrum: usize): void {
    const size = this.fft.size;
    this.input.copy(this.signal, this.firstChannel + channel, position - this.margin, size);
    multiplyFloats(this.signal, this.window, size);
    this.fft.forward(this.signal, spectrum, pointerTo(spectrum, size));
  }

  /** Measures the share of noise by the correlation of the segments. */
  private measureNoise(): void {
    const size = this.fft.size;
    let noiseShare: f32 = 0;
    for (let node = 0; node < this.nodes; node++) {
      let shared: f32 = 0;
      let power: f32 = 1e-20;
      const first = max(0, (node - 1) * nodeBins);
      const count = min(this.bins, (node + 1) * nodeBins) - first;
      // The real parts, and then the imaginary ones.
      for (let part = 0; part < 2 * this.channels; part++) {
        const a = pointerTo(this.spectrum(part / 2, 0), (part % 2) * size + first);
        const b = pointerTo(this.spectrum(part / 2, 1), (part % 2) * size + first);
        shared += dotProduct(a, b, count);
        power += <f32>0.5 * (dotProduct(a, a, count) + dotProduct(b, b, count));
      }
      const noise = (tonalCorrelation - shared / power) / (tonalCorrelation - noiseCorrelation);
      const next = max<f32>(0, min<f32>(1, noise));
      interpolateToNode(this.noiseShares, node, noiseShare, next);
      noiseShare = next;
    }
  }

  /** Rotates the noise at each node by a random angle. */
  private randomizePhases(): void {
    const cosines = this.rotations;
    const sines = pointerTo(this.rotations, this.fft.size);
    let re: f32 = 1;
    let im: f32 = 0;
    for (let node = 0; node < this.nodes; node++) {
      // Pseudorandom numbers, so that equal input gives equal output.
      this.seed = this.seed * 1664525 + 1013904223;
      const angle = (2 * Math.PI * <f64>this.seed) / 4294967296;
      const noiseShare = floatAt(this.noiseShares, node * nodeBins);
      const nextRe = <f32>1 - noiseShare + noiseShare * <f32>Math.cos(angle);
      const nextIm = noiseShare * <f32>Math.sin(angle);
      interpolateToNode(cosines, node, re, nextRe);
      interpolateToNode(sines, node, im, nextIm);
      re = nextRe;
      im = nextIm;
    }
    for (let i: usize = 0, end = pointerTo(0, this.bins); i < end; i += 16) {
      const cos = v128.load(cosines + i);
      const sin = v128.load(sines + i);
      const square = f32x4.add(f32x4.mul(cos, cos), f32x4.mul(sin, sin));
      const size = f32x4.sqrt(f32x4.max(square, f32x4.splat(1e-12)));
      v128.store(cosines + i, f32x4.div(cos, size));
      v128.store(sines + i, f32x4.div(sin, size));
    }
  }
}

/** Interpolates a row linearly from the value at the previous node to that at `node`. */
function interpolateToNode(row: usize, node: i32, from: f32, to: f32): void {
  const end = pointerTo(row, node * nodeBins);
  store<f32>(end, to);
  for (let i = 1; i < nodeBins && node > 0; i++) {
    setFloat(end, -i, to + ((from - to) * <f32>i) / <f32>nodeBins);
  }
}
