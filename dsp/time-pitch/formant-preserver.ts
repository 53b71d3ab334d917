import { clearFloats, multiplyFloats } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { addPowers } from './phase-integrator';
import { SpectralEnvelope } from './spectral-envelope';
import { paddingBins, Stft, windowLengthFor } from './stft';
import { StreamBuffer } from './stream-buffer';
import { StretchCurve } from './stretch-curve';
import { Stretcher } from './stretcher';

/** The overlap factor. */
const overlap = 4;

/**
 * Formant preservation: shifts the spectral envelope of the input by the inverse of the pitch ratio, ahead of the pitch
 * change.
 */
export class FormantPreserver extends Stretcher {
  private stft: Stft;
  private envelope: SpectralEnvelope;
  private spectra: usize;
  private powers: usize;
  private gains: usize;
  private hop: i32;
  /** The centre of the next frame. */
  private position: i64;

  constructor(
    input: StreamBuffer,
    channels: i32,
    size: i32,
    rate: f32,
    /** The stretch ratio for the pitch change: `stretch` times the pitch ratio. */
    private curve: StretchCurve,
    private stretch: f64,
  ) {
    super(input, 0, channels);
    const windowLength = windowLengthFor(size);
    this.stft = new Stft(input, 0, channels, size, windowLength);
    this.envelope = new SpectralEnvelope(rate);
    this.spectra = this.stft.allocateSpectra();
    this.powers = allocateFloats(this.stft.bins + paddingBins);
    this.gains = allocateFloats(this.stft.bins + paddingBins);
    this.hop = windowLength / overlap;
    // The centre of the first frame that overlaps the start of the sound.
    this.position = windowLength / overlap - windowLength / 2;
  }

  get inputNeeded(): f64 {
    return <f64>(max<i64>(this.position, this.stft.windowLength / 2) + this.stft.windowLength);
  }

  get earliestNeeded(): f64 {
    return <f64>(this.position - this.stft.windowLength);
  }

  advance(): void {
    do this.processFrame();
    while (this.position <= this.stft.windowLength / 2);
    const end = this.output.end;
    this.output.extend(this.hop);
    for (let channel = 0; channel < this.channels; channel++) {
      const target = this.output.pointerAt(channel, end);
      clearFloats(target, this.hop);
      this.stft.read(channel, 0, target, this.hop);
    }
  }

  private processFrame(): void {
    const stft = this.stft;
    const spectra = this.spectra;
    stft.transform(this.position, spectra);
    clearFloats(this.powers, stft.bins + paddingBins);
    for (let channel = 0; channel < this.channels; channel++) {
      addPowers(this.powers, stft.re(spectra, channel), stft.im(spectra, channel), stft.bins);
    }
    const pitch = this.curve.ratioAt(<f64>this.position) / this.stretch;
    this.envelope.writeGains(this.gains, this.powers, stft.bins, <f32>pitch);
    for (let channel = 0; channel < this.channels; channel++) {
      multiplyFloats(stft.re(spectra, channel), this.gains, stft.bins);
      multiplyFloats(stft.im(spectra, channel), this.gains, stft.bins);
    }
    stft.overlapAdd(spectra, this.hop);
    this.position += this.hop;
  }
}
