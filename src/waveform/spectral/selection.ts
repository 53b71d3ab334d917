import { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { AppDocument } from '../../core/documents/document';
import { type SpectralSelection, spectralSelectionBounds } from './shapes';

/** What the spectral display knows of a document. It is neither saved nor undone. */
export interface SpectralDocState {
  /** The frequencies in view, in Hz. Without an upper end, up to the highest that there are. */
  lo: number;
  hi: number | null;
  selection: SpectralSelection | null;
  /** The time selection that belongs to the spectral one. Another one ends it. */
  timeKey: string;
}

declare module '../../core/services' {
  interface AppEvents {
    /** Frequencies were selected in the document, or no longer are. */
    'spectral-selection': [document: AppDocument];
  }
}

const states = new WeakMap<AppDocument, SpectralDocState>();

export function getSpectralState(document: AppDocument): SpectralDocState {
  let state = states.get(document);
  if (!state) {
    state = { lo: 0, hi: null, selection: null, timeKey: '' };
    states.set(document, state);
  }
  return state;
}

/** What edits are to keep to. A hidden display selects nothing. */
export function getSpectralSelection(app: App, document: AppDocument | null): SpectralSelection | null {
  if (!(document instanceof AudioDocument) || !app.prefs.get('spectralDisplay')) return null;
  return getSpectralState(document).selection;
}

/** Selects frequencies, and with them the time that they span. */
export function setSpectralSelection(
  app: App,
  document: AudioDocument,
  selection: SpectralSelection | null,
): void {
  const state = getSpectralState(document);
  const bounds = spectralSelectionBounds(selection);
  const start = Math.max(0, Math.floor(bounds?.t0 ?? 0));
  const end = Math.min(document.length, Math.ceil(bounds?.t1 ?? 0));
  if (selection && end > start) {
    state.selection = selection;
    // Stored first: the change of the time selection would otherwise end the new one.
    state.timeKey = `${start}:${end}`;
    document.setSelection(start, end, { channels: [...selection.channels] });
  } else {
    state.selection = null;
    state.timeKey = '';
  }
  app.emit('spectral-selection', document);
}

/** Ends a spectral selection once another time is selected, and keeps it to the channels that are on. */
export function syncWithTimeSelection(app: App, document: AudioDocument): void {
  const state = getSpectralState(document);
  const { selection } = state;
  if (!selection) return;
  const { start, end, channels } = document.selection;
  if (state.timeKey !== `${start}:${end}`) setSpectralSelection(app, document, null);
  else if (channels.some((on, channel) => on !== (selection.channels[channel] ?? true))) {
    state.selection = { ...selection, channels: [...channels] };
    app.emit('spectral-selection', document);
  }
}
