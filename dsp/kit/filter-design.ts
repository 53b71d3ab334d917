import { Section, Sections } from './sections';

/**
 * Designs the filters of sections, by the same formulas that the graphs of effects use. Frequencies are in Hz, gains in
 * dB. A section ramps from any filter to the new one within `frames` frames, or changes at once if that is 0.
 */
export class FilterDesign {
  constructor(private rate: f64) {}

  lowpass(section: Section, frequency: f64, q: f64, frames: i32): void {
    section.rampTo(this.prewarp(frequency), damping(q), 0, 0, 1, frames);
  }

  highpass(section: Section, frequency: f64, q: f64, frames: i32): void {
    section.rampTo(this.prewarp(frequency), damping(q), 1, -damping(q), -1, frames);
  }

  /** 0 dB at its centre. */
  bandpass(section: Section, frequency: f64, q: f64, frames: i32): void {
    section.rampTo(this.prewarp(frequency), damping(q), 0, damping(q), 0, frames);
  }

  /** Shifts the phase by 180° at its frequency. */
  allpass(section: Section, frequency: f64, q: f64, frames: i32): void {
    section.rampTo(this.prewarp(frequency), damping(q), 1, -2 * damping(q), 0, frames);
  }

  /** 6 dB an octave. */
  onePoleLowpass(section: Section, frequency: f64, frames: i32): void {
    section.rampTo(this.prewarp(frequency), 2, 0, 1, 1, frames);
  }

  onePoleHighpass(section: Section, frequency: f64, frames: i32): void {
    section.rampTo(this.prewarp(frequency), 2, 1, -1, -1, frames);
  }

  /** A bell of constant width, measured at half of its gain in dB. */
  bell(section: Section, frequency: f64, q: f64, gain: f64, frames: i32): void {
    const amplitude = Math.pow(10, gain / 40);
    this.peaking(section, frequency, damping(q) / amplitude, amplitude * amplitude, frames);
  }

  /**
   * A bell of constant Q: from about 9 dB on, its width 3 dB below the peak hardly depends on the gain, and its skirts
   * get wider. A cut is the inverse of the same boost.
   */
  constantQBell(section: Section, frequency: f64, q: f64, gain: f64, frames: i32): void {
    const amplitude = Math.pow(10, gain / 20);
    this.peaking(section, frequency, damping(q) / min(amplitude, 1), amplitude, frames);
  }

  /** A notch with a depth of `gain` dB and a constant width. */
  notch(section: Section, frequency: f64, q: f64, gain: f64, frames: i32): void {
    this.peaking(section, frequency, damping(q), Math.pow(10, min(gain, 0) / 20), frames);
  }

  lowShelf(section: Section, frequency: f64, q: f64, gain: f64, frames: i32): void {
    const amplitude = Math.pow(10, gain / 40);
    const edge = this.prewarp(frequency) / Math.sqrt(amplitude);
    section.rampTo(edge, damping(q), 1, damping(q) * (amplitude - 1), amplitude * amplitude - 1, frames);
  }

  highShelf(section: Section, frequency: f64, q: f64, gain: f64, frames: i32): void {
    const amplitude = Math.pow(10, gain / 40);
    const edge = this.prewarp(frequency) * Math.sqrt(amplitude);
    const power = amplitude * amplitude;
    section.rampTo(edge, damping(q), power, damping(q) * amplitude * (1 - amplitude), 1 - power, frames);
  }

  /** A low shelf of first order, with a slope of at most 6 dB per octave. */
  firstOrderLowShelf(section: Section, frequency: f64, gain: f64, frames: i32): void {
    const amplitude = Math.pow(10, gain / 20);
    section.rampTo(this.prewarp(frequency) / min(amplitude, 1), 2, 1, amplitude - 1, amplitude - 1, frames);
  }

  firstOrderHighShelf(section: Section, frequency: f64, gain: f64, frames: i32): void {
    const amplitude = Math.pow(10, gain / 20);
    section.rampTo(
      this.prewarp(frequency) * min(amplitude, 1),
      2,
      amplitude,
      1 - amplitude,
      1 - amplitude,
      frames,
    );
  }

  /** Compensates the loss of highs by averaging two successive samples, up to three quarters of the spectrum. */
  restoreHighs(section: Section): void {
    const amplitude = 7 / 3.0;
    section.rampTo(amplitude, 2, amplitude, 1 - amplitude, 1 - amplitude, 0);
  }

  /** Makes the sections from `first` on a Butterworth high-pass or low-pass. */
  butterworth(sections: Sections, first: i32, frequency: f64, order: i32, high: bool, frames: i32): void {
    const pairs = order >> 1;
    for (let k = 0; k < pairs; k++) {
      const angle = order & 1 ? (Math.PI * (k + 1)) / order : (Math.PI * (2 * k + 1)) / (2 * order);
      const q = 1 / (2 * Math.cos(angle));
      if (high) this.highpass(sections.at(first + k), frequency, q, frames);
      else this.lowpass(sections.at(first + k), frequency, q, frames);
    }
    if (!(order & 1)) return;
    if (high) this.onePoleHighpass(sections.at(first + pairs), frequency, frames);
    else this.onePoleLowpass(sections.at(first + pairs), frequency, frames);
  }

  /** Multiplies the level at the centre by `gain`. */
  private peaking(section: Section, frequency: f64, damping: f64, gain: f64, frames: i32): void {
    section.rampTo(this.prewarp(frequency), damping, 1, damping * (gain - 1), 0, frames);
  }

  private prewarp(frequency: f64): f64 {
    return Math.tan((Math.PI * min(0.4999 * this.rate, max(1, frequency))) / this.rate);
  }
}

function damping(q: f64): f64 {
  return 1 / max(q, 0.01);
}
