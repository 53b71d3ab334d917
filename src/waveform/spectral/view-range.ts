import type { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { AppDocument } from '../../core/documents/document';
import { type FrequencyScale, frequencyScale, zoomFrequencyRange } from '../../core/ui/plot/frequency-scale';
import { getSpectralState } from './selection';

declare module '../../core/services' {
  interface AppEvents {
    /** The visible frequency range of the document has changed. */
    'spectral-range': [document: AppDocument];
  }
}

/** The visible frequency range in Hz. */
export function getSpectralViewRange(document: AudioDocument): { lo: number; hi: number } {
  const { lo, hi } = getSpectralState(document);
  const nyquist = document.sampleRate / 2;
  return { lo: Math.min(lo, nyquist - 20), hi: Math.min(hi ?? nyquist, nyquist) };
}

/** The frequency scale of each lane, limited to the visible range. */
export function visibleFrequencyScale(app: App, document: AudioDocument): FrequencyScale {
  return frequencyScale({ log: app.prefs.get('spectralLog'), ...getSpectralViewRange(document) });
}

export function setSpectralViewRange(app: App, document: AudioDocument, lo: number, hi: number): void {
  const atTop = Math.abs(hi - document.sampleRate / 2) <= 0.5;
  Object.assign(getSpectralState(document), { lo, hi: atTop ? null : hi });
  app.emit('spectral-range', document);
}

/** Zooms around `anchor`, a frequency in Hz, or around the centre. Factors below 1 zoom in. */
export function zoomFrequency(app: App, document: AudioDocument, factor: number, anchor?: number): void {
  const range = { log: app.prefs.get('spectralLog'), ...getSpectralViewRange(document) };
  const { lo, hi } = zoomFrequencyRange(range, factor, document.sampleRate / 2, anchor);
  setSpectralViewRange(app, document, lo, hi);
}

export function resetFrequency(app: App, document: AudioDocument): void {
  setSpectralViewRange(app, document, 0, document.sampleRate / 2);
}
