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
import { productOf } from './likeness';
import { Tape } from './tape';

/** Bins from one node to the next, about 350 Hz. Between nodes, shares and turns change evenly. */
const nodeBins = 8;

/** Around a node, pieces that are so much alike share all of their sound, and pieces that are so little alike nothing. */
const allAlike: f32 = 0.7;
const notAlike: f32 = 0.3;

/**
 * Lets one piece of a sound pass into another. What both share, such as the pulses of a voice, goes on as one sound;
 * the rest is noise. Where the same noise was heard a moment ago, its phases are turned: the ear takes noise that
 * repeats for a buzz.
 */
export class PieceJoiner {
  /** Whether the piece that is heard has its noise turned. */
  isTurned: bool = false;
  private wasTurned: bool = false;
  private fft: RealFft;
  private bins: i32;
  private nodes: i32;
  /** Samples before and after the hop that a frame also holds, faded out towards its ends. */
  private margin: i32;
  private window: usize;
  /** How loud both pieces are on the way from one to the other, and how much noise then lacks. */
  private falling: usize;
  private rising: usize;
  private lacks: usize;
  /** How much of each bin is noise. */
  private shares: usize;
  /** How the phases of the piece that is heard are turned, and of the one before it: real and imaginary parts. */
  private turns: usize;
  private oldTurns: usize;
  /** For each channel, the spectra of the sounds that pass into each other. */
  private spectra: usize;
  private work: usize;
  private from: i64 = 0;
  private to: i64 = 0;
  private old: usize;
  private signal: usize;
  private seed: u32 = 1;

  constructor(
    private input: Tape,
    private firstChannel: i32,
    private channels: i32,
    /** Samples that the way from one piece to the next takes. */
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
    this.falling = allocateFloats(hop);
    this.rising = allocateFloats(hop);
    this.lacks = allocateFloats(hop);
    for (let i = 0; i < hop; i++) {
      const way = (<f32>i + 0.5) / <f32>hop;
      const share = way * way * (3 - 2 * way);
      const rest: f32 = 1 - share;
      setFloat(this.falling, i, rest);
      setFloat(this.rising, i, share);
      setFloat(this.lacks, i, <f32>1 / sqrt(share * share + rest * rest) - 1);
    }
    this.shares = allocateFloats(size);
    this.turns = allocateFloats(2 * size);
    this.oldTurns = allocateFloats(2 * size);
    this.spectra = allocateFloats(4 * channels * size);
    this.work = allocateFloats(2 * size);
    this.old = allocateFloats(size);
    this.signal = allocateFloats(size);
  }

  /**
   * Gets ready to let the sound at `from` pass into that at `to`, whose noise is turned or not. Where both are the same,
   * noise that was turned becomes what it was.
   */
  join(from: i64, to: i64, isTurned: bool): void {
    this.from = from;
    this.to = to;
    for (let channel = 0; channel < this.channels; channel++) {
      this.transform(from, channel, this.spectrum(channel, 0));
      if (to != from) this.transform(to, channel, this.spectrum(channel, 1));
    }
    if (to != from) this.compare();
    const turns = this.oldTurns;
    this.oldTurns = this.turns;
    this.turns = turns;
    this.wasTurned = this.isTurned;
    this.isTurned = isTurned;
    if (isTurned) this.turn();
  }

  /** Writes a channel of the way from one to the other. */
  write(channel: i32, target: usize): void {
    const hop = this.hop;
    const size = this.fft.size;
    this.hear(channel, 0, this.from, this.wasTurned ? this.oldTurns : 0, this.old);
    this.hear(channel, 1, this.to, this.isTurned ? this.turns : 0, target);
    multiplyFloats(this.old, this.falling, hop);
    multiplyFloats(target, this.rising, hop);
    addFloats(target, this.old, hop);
    // Noises that have nothing in common are too quiet together.
    const middle = pointerTo(this.signal, this.margin);
    clearFloats(this.signal, size);
    copyFloats(middle, target, hop);
    multiplyFloats(middle, this.lacks, hop);
    const re = this.work;
    const im = pointerTo(this.work, size);
    this.fft.forward(this.signal, re, im);
    multiplyFloats(re, this.shares, this.bins);
    multiplyFloats(im, this.shares, this.bins);
    this.fft.inverse(re, im, this.signal);
    addFloats(target, middle, hop);
  }

  /** Writes one of both sounds as it is heard: as it is, or with its phases turned. */
  private hear(channel: i32, which: i32, place: i64, turns: usize, target: usize): void {
    if (!turns) {
      this.input.copy(target, this.firstChannel + channel, place, this.hop);
      return;
    }
    const size = this.fft.size;
    const spectrum = this.spectrum(channel, which);
    const rest = pointerTo(0, size);
    for (let i: usize = 0, end = pointerTo(0, this.bins); i < end; i += 16) {
      const re = v128.load(spectrum + i);
      const im = v128.load(spectrum + rest + i);
      const cos = v128.load(turns + i);
      const sin = v128.load(turns + rest + i);
      v128.store(this.work + i, f32x4.sub(f32x4.mul(re, cos), f32x4.mul(im, sin)));
      v128.store(this.work + rest + i, f32x4.add(f32x4.mul(re, sin), f32x4.mul(im, cos)));
    }
    this.fft.inverse(this.work, pointerTo(this.work, size), this.signal);
    copyFloats(target, pointerTo(this.signal, this.margin), this.hop);
  }

  /** The real parts; `size` floats further lie the imaginary ones. */
  private spectrum(channel: i32, which: i32): usize {
    return pointerTo(this.spectra, (2 * channel + which) * 2 * this.fft.size);
  }

  private transform(place: i64, channel: i32, spectrum: usize): void {
    const size = this.fft.size;
    this.input.copy(this.signal, this.firstChannel + channel, place - this.margin, size);
    multiplyFloats(this.signal, this.window, size);
    this.fft.forward(this.signal, spectrum, pointerTo(spectrum, size));
  }

  /** Finds how much of the sound is noise, by what the pieces don't share. */
  private compare(): void {
    const size = this.fft.size;
    let share: f32 = 0;
    for (let node = 0; node < this.nodes; node++) {
      let shared: f32 = 0;
      let power: f32 = 1e-20;
      const first = max(0, (node - 1) * nodeBins);
      const count = min(this.bins, (node + 1) * nodeBins) - first;
      // The real parts, and then the imaginary ones.
      for (let part = 0; part < 2 * this.channels; part++) {
        const a = pointerTo(this.spectrum(part / 2, 0), (part % 2) * size + first);
        const b = pointerTo(this.spectrum(part / 2, 1), (part % 2) * size + first);
        shared += productOf(a, b, count);
        power += <f32>0.5 * (productOf(a, a, count) + productOf(b, b, count));
      }
      const noise = (allAlike - shared / power) / (allAlike - notAlike);
      const next = max<f32>(0, min<f32>(1, noise));
      lead(this.shares, node, share, next);
      share = next;
    }
  }

  /** Turns the noise at each node by an angle of its own. */
  private turn(): void {
    const cosines = this.turns;
    const sines = pointerTo(this.turns, this.fft.size);
    let re: f32 = 1;
    let im: f32 = 0;
    for (let node = 0; node < this.nodes; node++) {
      // Numbers as good as random, the same for equal sounds.
      this.seed = this.seed * 1664525 + 1013904223;
      const angle = (2 * Math.PI * <f64>this.seed) / 4294967296;
      const share = floatAt(this.shares, node * nodeBins);
      const nextRe = <f32>1 - share + share * <f32>Math.cos(angle);
      const nextIm = share * <f32>Math.sin(angle);
      lead(cosines, node, re, nextRe);
      lead(sines, node, im, nextIm);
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

/** Leads a row of bins evenly from one value at the node before to another at `node`. */
function lead(row: usize, node: i32, from: f32, to: f32): void {
  const end = pointerTo(row, node * nodeBins);
  store<f32>(end, to);
  for (let i = 1; i < nodeBins && node > 0; i++) {
    setFloat(end, -i, to + ((from - to) * <f32>i) / <f32>nodeBins);
  }
}
