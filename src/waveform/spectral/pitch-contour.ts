import type { Prefs } from '../../core/prefs';
import { readCssVar } from '../../core/ui/colors';
import type { CrispCanvas } from '../../core/ui/crisp-canvas';
import { getAnalysisPool } from '../../engine/analysis/pool';
import { sourceKey } from '../../engine/mix/sources';
import { frequencyToY, type SpectralViewport } from './viewport';

/** Delays the analysis until the view has stopped moving. */
const debounceMs = 120;
const maxPoints = 1200;

interface Contour {
  /** The fundamental frequencies of each channel, in Hz. 0: unpitched. */
  readonly pitches: readonly Float32Array[];
  /** The centre of the first window, and the distance to the next one, in frames. */
  readonly first: number;
  readonly hop: number;
}

/** The settings of the pitch detection: the window size in frames, and the range of frequencies. */
export function pitchOverlaySettings(prefs: Prefs, rate: number): { n: number; fmin: number; fmax: number } {
  const fmin = prefs.get('pitchMinHz');
  const fmax = Math.min(rate / 2, Math.max(fmin * 1.1, prefs.get('pitchMaxHz')));
  const chosen = prefs.get('pitchWindow');
  // Two periods of the lowest pitch are enough to find it.
  const n = chosen > 0 ? chosen : 2 ** Math.ceil(Math.log2(Math.max(1024, (2 * rate) / fmin)));
  return { n, fmin, fmax };
}

/** Draws the fundamental frequency as a line over the spectrogram. Updated when the view has stopped moving. */
export class PitchContour {
  readonly #viewport: SpectralViewport;
  #contour: Contour | null = null;
  /** Identifies the contour that is shown or being computed. */
  #key = '';
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(viewport: SpectralViewport) {
    this.#viewport = viewport;
  }

  /** Schedules a new analysis if the view or the settings have changed. */
  update(): void {
    const { app, doc, width } = this.#viewport.view;
    const { prefs } = app;
    const key = [
      sourceKey(doc.state.channels),
      Math.round(doc.view.start),
      Math.round(doc.view.end),
      Math.round(width),
      prefs.get('pitchWindow'),
      prefs.get('pitchMinHz'),
      prefs.get('pitchMaxHz'),
    ].join('|');
    if (key === this.#key) return;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#load(key), debounceMs);
  }

  draw({ context, width }: CrispCanvas): void {
    if (!this.#contour) return;
    const { pitches, first, hop } = this.#contour;
    const { view } = this.#viewport;
    const scale = this.#viewport.scale();
    context.beginPath();
    this.#viewport.lanes().forEach((lane, c) => {
      let drawing = false;
      (pitches[c] ?? pitches[0]).forEach((pitch, k) => {
        const x = view.xOf(first + k * hop);
        const shown = pitch > 0 && pitch >= scale.lo && pitch <= scale.hi && x >= -8 && x <= width + 8;
        const y = shown ? frequencyToY(pitch, lane, scale) : 0;
        if (shown && drawing) context.lineTo(x, y);
        else if (shown) context.moveTo(x, y);
        drawing = shown;
      });
    });
    context.lineJoin = 'round';
    context.lineWidth = 4;
    context.strokeStyle = readCssVar('--bg-editor');
    context.globalAlpha = 0.6;
    context.stroke();
    context.globalAlpha = 1;
    context.lineWidth = 2;
    context.strokeStyle = readCssVar('--envelope-vol');
    context.stroke();
    context.lineWidth = 1;
  }

  destroy(): void {
    clearTimeout(this.#timer);
  }

  async #load(key: string): Promise<void> {
    const { view } = this.#viewport;
    const { app, doc, width } = view;
    const { sampleRate: rate, length } = doc;
    const { n, fmin, fmax } = pitchOverlaySettings(app.prefs, rate);
    const start = Math.max(0, doc.view.start);
    const range = Math.min(length, doc.view.end) - start;
    if (range < n) return;
    const hop = range / Math.min(maxPoints, Math.max(16, Math.floor(width / 3)));
    const frames = Math.max(1, Math.floor((range - n) / hop) + 1);
    this.#key = key;
    try {
      const pitches = await Promise.all(
        doc.state.channels.map((channel) => {
          const samples = new Float32Array(frames * n);
          for (let k = 0; k < frames; k++) channel.read(Math.round(start + k * hop), samples, k * n, n);
          return getAnalysisPool().call(
            { op: 'pitch', samples, rate, n, hop: n, frames, fmin, fmax, threshold: 0.15 },
            [samples],
          );
        }),
      );
      if (key === this.#key) this.#contour = { pitches, first: start + n / 2, hop };
    } catch (error) {
      console.warn('[spectral] pitch', error);
      if (key === this.#key) this.#contour = null;
    }
    view.invalidate('overlay');
  }
}
