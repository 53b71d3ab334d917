import { RealFft } from '../kit/fft';
import { clearFloats, copyFloats, pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { hannWindow, writeWindow } from '../kit/window';
import { noAttack } from './attack-finder';
import { PhaseSpread, spareBins } from './phase-spread';
import { Stretcher } from './stretcher';
import { Tape } from './tape';
import { TimeMap } from './time-map';

/** Beyond this, the parts of a sound would leave the frame that they are in. */
const mostStretch: f64 = 2;

/** A phase vocoder: overlapping frames are heard at other times than their own, their phases turned to match. */
export class SpectralStretcher extends Stretcher {
  private fft: RealFft;
  /** Samples under the window, three quarters of a frame. */
  private span: i32;
  private hop: i32;
  private window: usize;
  private signal: usize;
  private spread: PhaseSpread;
  /** Spectra of each channel: of the latest frame heard, of the sound a hop before the next frame, and of that. */
  private heard: usize;
  private before: usize;
  private next: usize;
  private turned: usize;
  private row: i32;
  /** The sum of frames so far; what is complete lies first. */
  private sums: usize;
  /** When the next frame's middle is heard, and the place in the input that was heard last. */
  private time: i64;
  private place: i64 = 0;
  private started: bool = false;

  constructor(
    input: Tape,
    firstChannel: i32,
    channels: i32,
    private map: TimeMap,
    size: i32,
    /** Frames over each sample, a divisor of 48. */
    private overlap: i32,
  ) {
    super(input, firstChannel, channels);
    this.fft = new RealFft(size);
    this.spread = new PhaseSpread(size / 2 + 1);
    this.span = (size / 4) * 3;
    this.hop = this.span / overlap;
    this.window = allocateFloats(this.span);
    writeWindow(this.window, this.span, hannWindow);
    this.signal = allocateFloats(size);
    this.row = this.fft.bins + spareBins;
    this.heard = allocateFloats(2 * channels * this.row);
    this.before = allocateFloats(2 * channels * this.row);
    this.next = allocateFloats(2 * channels * this.row);
    this.turned = allocateFloats(2 * this.row);
    this.sums = allocateFloats(channels * this.span);
    // The first frame that reaches beyond the start of the line.
    this.time = this.hop - this.span / 2;
  }

  get needed(): f64 {
    return this.map.needed + this.span;
  }

  get kept(): f64 {
    return <f64>(this.place - this.span);
  }

  advance(): void {
    do {
      this.addFrame();
      this.time += this.hop;
    } while (this.time <= this.span / 2);
    const line = this.line;
    const end = line.end;
    line.extend(this.hop);
    for (let channel = 0; channel < this.channels; channel++) {
      copyFloats(line.at(channel, end), this.sum(channel), this.hop);
    }
  }

  private addFrame(): void {
    const place = <i64>Math.round(this.map.placeAt(<f64>this.time));
    this.transform(place, this.next);
    if (this.started) this.follow(place);
    this.started = true;
    const attack = this.map.takeAttack();
    if (attack != noAttack) this.expect(<i64>attack + this.span / 8);
    const kept = this.span - this.hop;
    // The window is applied twice, and its square averages 3/8.
    const scale = f32x4.splat(1 / (0.375 * <f32>this.overlap));
    for (let channel = 0; channel < this.channels; channel++) {
      const im = pointerTo(this.turned, this.row);
      this.spread.turn(this.re(this.next, channel), this.im(this.next, channel), this.turned, im);
      this.fft.inverse(this.turned, im, this.signal);
      const sum = this.sum(channel);
      copyFloats(sum, pointerTo(sum, this.hop), kept);
      clearFloats(pointerTo(sum, kept), this.hop);
      const half = pointerTo(0, this.span / 2);
      const first = pointerTo(this.signal, this.fft.size) - half;
      for (let i: usize = 0; i < 2 * half; i += 16) {
        const sample = v128.load(i < half ? first + i : this.signal + i - half);
        const part = f32x4.mul(f32x4.mul(sample, v128.load(this.window + i)), scale);
        v128.store(sum + i, f32x4.add(v128.load(sum + i), part));
      }
    }
    const heard = this.heard;
    this.heard = this.next;
    this.next = heard;
    this.place = place;
  }

  /** Turns the phases of the next frame so that it goes on from the one heard last. */
  private follow(place: i64): void {
    // At the original speed, all phases go on as they did.
    if (place - this.hop == this.place) return;
    const before = this.before;
    this.transform(place - this.hop, before);
    this.spread.begin();
    for (let c = 0; c < this.channels; c++) {
      this.spread.add(
        this.re(this.next, c),
        this.im(this.next, c),
        this.re(this.heard, c),
        this.im(this.heard, c),
        this.re(before, c),
        this.im(before, c),
      );
    }
    const passed = Math.max(<f64>(place - this.place), 1);
    this.spread.settle(<f32>(0.5 + 0.5 * Math.min(mostStretch, <f64>this.hop / passed)));
  }

  /** An attack is in sight. */
  private expect(place: i64): void {
    this.transform(place, this.before);
    this.spread.beginAttack();
    for (let c = 0; c < this.channels; c++) {
      this.spread.expect(
        this.re(this.next, c),
        this.im(this.next, c),
        this.re(this.before, c),
        this.im(this.before, c),
      );
    }
    this.spread.release();
  }

  private transform(place: i64, spectra: usize): void {
    const half = this.span / 2;
    // A frame's middle comes first, so that a tone there has the phase of its bin.
    const before = pointerTo(this.signal, this.fft.size - half);
    clearFloats(this.signal, this.fft.size);
    for (let channel = 0; channel < this.channels; channel++) {
      const source = this.firstChannel + channel;
      this.input.copy(this.signal, source, place, half);
      this.input.copy(before, source, place - half, half);
      multiply(this.signal, pointerTo(this.window, half), half);
      multiply(before, this.window, half);
      this.fft.forward(this.signal, this.re(spectra, channel), this.im(spectra, channel));
    }
  }

  private re(spectra: usize, channel: i32): usize {
    return pointerTo(spectra, 2 * channel * this.row);
  }

  private im(spectra: usize, channel: i32): usize {
    return pointerTo(spectra, (2 * channel + 1) * this.row);
  }

  private sum(channel: i32): usize {
    return pointerTo(this.sums, channel * this.span);
  }
}

function multiply(samples: usize, weights: usize, count: i32): void {
  for (const end = pointerTo(samples, count); samples < end; samples += 16, weights += 16) {
    v128.store(samples, f32x4.mul(v128.load(samples), v128.load(weights)));
  }
}
