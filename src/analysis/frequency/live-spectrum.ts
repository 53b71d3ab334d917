import { type DspModule, loadDsp, type SpectrumAnalyzer } from '../../engine/dsp';
import type { OutputTap } from '../../engine/engine';
import { easeLevels, type Spectrum } from './spectrum';

/** The spectrum of what is being played. */
export class LiveSpectrum {
  current: Spectrum | null = null;
  #dsp: DspModule | undefined;
  readonly #analyzers = new Map<string, SpectrumAnalyzer>();

  constructor() {
    loadDsp().then(
      (dsp) => {
        this.#dsp = dsp;
      },
      (error) => console.error('[frequency]', error),
    );
  }

  /** Takes in the end of what was played. Long frames are filled up with silence. */
  take({ L, R, rate }: OutputTap, fft: number, window: number): void {
    const analyzer = this.#analyzer(fft, window);
    if (!analyzer) return;
    const before = this.current;
    const measure = (samples: Float32Array, known?: Float32Array) =>
      easeLevels(analyzer.frame(samples.subarray(-fft)), known);
    this.current = {
      L: measure(L, before?.L),
      R: measure(R, before?.R),
      rate,
      fft,
      label: 'Playing',
    };
  }

  #analyzer(fft: number, window: number): SpectrumAnalyzer | undefined {
    const key = `${fft}/${window}`;
    let analyzer = this.#analyzers.get(key);
    if (!analyzer && this.#dsp) {
      analyzer = this.#dsp.analyzer(fft, window);
      this.#analyzers.set(key, analyzer);
    }
    return analyzer;
  }
}
