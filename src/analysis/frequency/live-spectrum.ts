import { type DspModule, loadDsp, type SpectrumAnalyzer } from '../../engine/dsp';
import type { OutputTap } from '../../engine/engine';
import { applyBallistics, fitFftSize, type Spectrum } from './spectrum';

/** The spectrum of the output during playback. */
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

  /** Analyses the newest samples. Just after the start of playback, with a smaller FFT. */
  push({ L, R, rate }: OutputTap, fftSize: number, window: number): void {
    const fft = fitFftSize(fftSize, L.length - countLeadingSilence(L, R));
    const analyzer = this.#analyzer(fft, window);
    if (!analyzer) return;
    const previous = this.current;
    const measure = (samples: Float32Array, previousLevels?: Float32Array) =>
      applyBallistics(analyzer.frame(samples.subarray(-fft)), previousLevels);
    this.current = {
      L: measure(L, previous?.L),
      R: measure(R, previous?.R),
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

/** The number of silent frames at the beginning, such as those from before playback. */
function countLeadingSilence(left: Float32Array, right: Float32Array): number {
  const first = left.findIndex((sample, i) => sample !== 0 || right[i] !== 0);
  return first < 0 ? left.length : first;
}
