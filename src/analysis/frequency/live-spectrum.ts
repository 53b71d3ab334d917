import { type DspModule, loadDsp, type SpectrumAnalyzer } from '../../engine/dsp';
import type { OutputTap } from '../../engine/engine';
import { easeLevels, fullFrameSize, type Spectrum } from './spectrum';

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

  /** Takes in the end of what was played. Where that is less than a frame, a shorter one is taken. */
  take({ L, R, rate }: OutputTap, longest: number, window: number): void {
    const fft = fullFrameSize(longest, L.length - countSilent(L, R));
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

/** The frames of silence that sound begins after, such as those before playback did. */
function countSilent(left: Float32Array, right: Float32Array): number {
  const first = left.findIndex((sample, i) => sample !== 0 || right[i] !== 0);
  return first < 0 ? left.length : first;
}
