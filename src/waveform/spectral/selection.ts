import { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { AppDocument } from '../../core/documents/document';
import { type SpectralSelection, spectralSelectionBounds } from './shapes';

/** The state of the spectral display for a document. It is neither saved nor undone. */
export interface SpectralDocState {
  /** The visible frequencies in Hz. `hi` is null for the highest one of the file. */
  lo: number;
  hi: number | null;
  selection: SpectralSelection | null;
  /** The time selection that belongs to the spectral one, to detect when it changes. */
  timeKey: string;
}

declare module '../../core/services' {
  interface AppEvents {
    /** The spectral selection of the document has changed. */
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

/** Returns the spectral selection, to which edits are restricted. Null while the display is hidden. */
export function getSpectralSelection(app: App, document: AppDocument | null): SpectralSelection | null {
  if (!(document instanceof AudioDocument) || !app.prefs.get('spectralDisplay')) return null;
  return getSpectralState(document).selection;
}

/** Selects frequencies together with the time that they span. */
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
    // Stored before the call, since a time selection with another key clears the spectral one.
    state.timeKey = `${start}:${end}`;
    document.setSelection(start, end, { channels: [...selection.channels] });
  } else {
    state.selection = null;
    state.timeKey = '';
  }
  app.emit('spectral-selection', document);
}

/**
 * Follows a change of the time selection: another range clears the spectral selection, and other enabled channels
 * replace its channels.
 */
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
