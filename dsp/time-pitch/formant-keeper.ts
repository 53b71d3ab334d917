import { clearFloats, pointerTo } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { Course } from './course';
import { Formants } from './formants';
import { FrameStretcher } from './frame-stretcher';
import { addPowers } from './phase-spread';
import { Tape } from './tape';

/** Frames over each sample. */
const overlap = 4;

/** Shapes the spectrum ahead of a change of pitch, so that it comes out with the formants where they were. */
export class FormantKeeper extends FrameStretcher {
  private formants: Formants;
  private spectra: usize;
  private powers: usize;
  private gains: usize;

  constructor(
    input: Tape,
    channels: i32,
    size: i32,
    rate: f32,
    /** By how much lines are stretched, `stretch` times the pitch. */
    private course: Course,
    private stretch: f64,
  ) {
    super(input, 0, channels, size, overlap);
    this.formants = new Formants(rate);
    this.spectra = this.allocateSpectra();
    this.powers = allocateFloats(this.row);
    this.gains = allocateFloats(this.row);
  }

  get needed(): f64 {
    return this.latest + this.span;
  }

  get kept(): f64 {
    return <f64>(this.time - this.span);
  }

  protected compose(): void {
    this.transform(this.time, this.spectra);
    clearFloats(this.powers, this.row);
    for (let channel = 0; channel < this.channels; channel++) {
      addPowers(this.powers, this.re(this.spectra, channel), this.im(this.spectra, channel), this.bins);
    }
    const pitch = this.course.factorAt(<f64>this.time) / this.stretch;
    this.formants.write(this.gains, this.powers, this.bins, <f32>pitch);
  }

  protected write(channel: i32, re: usize, im: usize): void {
    const sourceRe = this.re(this.spectra, channel);
    const sourceIm = this.im(this.spectra, channel);
    for (let i: usize = 0, end = pointerTo(0, this.bins); i < end; i += 16) {
      const gain = v128.load(this.gains + i);
      v128.store(re + i, f32x4.mul(v128.load(sourceRe + i), gain));
      v128.store(im + i, f32x4.mul(v128.load(sourceIm + i), gain));
    }
  }
}
