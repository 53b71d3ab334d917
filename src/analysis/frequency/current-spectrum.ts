import { activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { isCancellation } from '../../core/command';
import { debounce } from '../../core/ui/debounce';
import { createTapClient, type TapClient } from '../tap';
import { LiveSpectrum } from './live-spectrum';
import { measureSpectrum, type ScanRange } from './measure-spectrum';
import { type FrequencyAnalysisSettings, readFrequencySettings } from './settings';
import { type Spectrum, type SpectrumSeries, spectrumSeries } from './spectrum';

/**
 * The spectrum of the output during playback, otherwise that of a scanned range, of the selection or of the frame
 * around the cursor. It is updated between `start` and `stop`.
 */
export class CurrentSpectrum {
  readonly #app: App;
  readonly #onChange: () => void;
  readonly #live = new LiveSpectrum();
  readonly #tap: TapClient;
  #settings: FrequencyAnalysisSettings;
  #started = false;
  #measured: Spectrum | null = null;
  #scanned: ScanRange | null = null;
  #latestMeasurement = 0;
  /** Measures again, debounced. */
  readonly scheduleMeasurement = debounce(() => this.#measure(), 150);

  constructor(app: App, onChange: () => void) {
    this.#app = app;
    this.#onChange = onChange;
    this.#settings = readFrequencySettings(app.prefs);
    this.#tap = createTapClient(app, (samples) => {
      this.#live.push(samples, this.#settings.fft, this.#settings.window);
      onChange();
    });
    app.on('prefs', (key) => {
      if (key !== 'frequencyAnalysis') return;
      this.#settings = readFrequencySettings(app.prefs);
      onChange();
      this.scheduleMeasurement();
    });
    app.on('active', () => this.#discardScan());
    app.on('doc-change', (document, { kind }) => {
      if (document !== app.active || kind === 'view') return;
      if (kind === 'selection' || kind === 'edit' || kind === 'history') this.#discardScan();
      else this.scheduleMeasurement();
    });
    app.on('transport', (state) => {
      if (state === 'stopped') {
        this.#live.current = null;
        this.scheduleMeasurement();
      }
      onChange();
    });
  }

  get settings(): FrequencyAnalysisSettings {
    return this.#settings;
  }

  get spectrum(): Spectrum | null {
    return (this.#app.engine.playing && this.#live.current) || this.#measured;
  }

  /** The channels that the settings show. */
  get series(): SpectrumSeries[] {
    return this.spectrum ? spectrumSeries(this.spectrum, this.#settings.channel) : [];
  }

  change(changed: Partial<FrequencyAnalysisSettings>): void {
    const { prefs } = this.#app;
    prefs.set('frequencyAnalysis', { ...this.#settings, ...changed });
  }

  /** Averages the spectrum of the selection or of the whole file, and shows it until either changes. */
  scan(): void {
    const document = activeAudioDocument(this.#app);
    if (!document) return;
    const [start, end] = document.editRange();
    this.#scanned = { document, start, end };
    void this.#measure();
  }

  start(): void {
    // The dock shows its panels again after each change of the layout.
    if (this.#started) return;
    this.#started = true;
    this.#tap.start();
    this.scheduleMeasurement();
  }

  stop(): void {
    this.#started = false;
    this.#tap.stop();
  }

  #discardScan(): void {
    this.#scanned = null;
    this.scheduleMeasurement();
  }

  async #measure(): Promise<void> {
    const measurement = ++this.#latestMeasurement;
    const { engine } = this.#app;
    if (!this.#started || engine.playing) return;
    const document = activeAudioDocument(this.#app);
    try {
      const measured = document?.length
        ? await measureSpectrum(document, this.#scanned, this.#settings)
        : null;
      if (measurement !== this.#latestMeasurement) return;
      this.#measured = measured;
      this.#onChange();
    } catch (error) {
      if (!isCancellation(error)) console.error('[frequency]', error);
    }
  }
}
