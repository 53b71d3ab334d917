import { clearFloats, multiplyFloats } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { Course } from './course';
import { Formants } from './formants';
import { Frames, spanOf, spareBins } from './frames';
import { addPowers } from './phase-spread';
import { Stretcher } from './stretcher';
import { Tape } from './tape';

/** Frames over each sample. */
const overlap = 4;

/** Shapes the spectrum ahead of a change of pitch, so that it comes out with the formants where they were. */
export class FormantKeeper extends Stretcher {
  private frames: Frames;
  private formants: Formants;
  private spectra: usize;
  private powers: usize;
  private gains: usize;
  private hop: i32;
  /** When the next frame's middle is heard. */
  private time: i64;

  constructor(
    input: Tape,
    channels: i32,
    size: i32,
    rate: f32,
    /** By how much lines are stretched, `stretch` times the pitch. */
    private course: Course,
    private stretch: f64,
  ) {
    super(input, 0, channels);
    const span = spanOf(size);
    this.frames = new Frames(input, 0, channels, size, span);
    this.formants = new Formants(rate);
    this.spectra = this.frames.allocateSpectra();
    this.powers = allocateFloats(this.frames.bins + spareBins);
    this.gains = allocateFloats(this.frames.bins + spareBins);
    this.hop = span / overlap;
    // The first frame that reaches beyond the start of the line.
    this.time = span / overlap - span / 2;
  }

  get needed(): f64 {
    return <f64>(max<i64>(this.time, this.frames.span / 2) + this.frames.span);
  }

  get kept(): f64 {
    return <f64>(this.time - this.frames.span);
  }

  advance(): void {
    do this.compose();
    while (this.time <= this.frames.span / 2);
    const end = this.line.end;
    this.line.extend(this.hop);
    for (let channel = 0; channel < this.channels; channel++) {
      const target = this.line.at(channel, end);
      clearFloats(target, this.hop);
      this.frames.read(channel, 0, target, this.hop);
    }
  }

  private compose(): void {
    const frames = this.frames;
    const spectra = this.spectra;
    frames.transform(this.time, spectra);
    clearFloats(this.powers, frames.bins + spareBins);
    for (let channel = 0; channel < this.channels; channel++) {
      addPowers(this.powers, frames.re(spectra, channel), frames.im(spectra, channel), frames.bins);
    }
    const pitch = this.course.factorAt(<f64>this.time) / this.stretch;
    this.formants.write(this.gains, this.powers, frames.bins, <f32>pitch);
    for (let channel = 0; channel < this.channels; channel++) {
      multiplyFloats(frames.re(spectra, channel), this.gains, frames.bins);
      multiplyFloats(frames.im(spectra, channel), this.gains, frames.bins);
    }
    frames.add(spectra, this.hop);
    this.time += this.hop;
  }
}
