import { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';

type SharedPlace = 'view' | 'selection' | 'cursor';

const sharedPlaces: readonly SharedPlace[] = ['view', 'selection', 'cursor'];

/** Keeps the playhead, selection and view of all open audio files at the same time, with the setting on. */
export function syncFiles(app: App): void {
  let syncing = false;
  let previous: AudioDocument | null = null;

  /** The copies announce themselves as well; those must not travel back. */
  function copy(from: AudioDocument, to: AudioDocument, places: readonly SharedPlace[]): void {
    syncing = true;
    for (const place of places) copyPlace(from, to, place);
    syncing = false;
  }

  app.on('doc-change', (document, { kind }) => {
    const place = sharedPlaces.find((shared) => shared === kind);
    if (!place || syncing || document !== app.active || !app.prefs.get('syncFiles')) return;
    if (!(document instanceof AudioDocument)) return;
    for (const other of app.documents) {
      if (other instanceof AudioDocument && other !== document) copy(document, other, [place]);
    }
  });
  app.on('active', (document) => {
    const active = document instanceof AudioDocument ? document : null;
    if (active && previous && app.documents.includes(previous) && app.prefs.get('syncFiles')) {
      copy(previous, active, sharedPlaces);
    }
    previous = active;
  });
}

/** Positions are times, so files of another sample rate get the frame at the same time. */
function copyPlace(from: AudioDocument, to: AudioDocument, place: SharedPlace): void {
  const ratio = to.sampleRate / from.sampleRate;
  if (place === 'cursor') to.setCursor(from.cursor * ratio);
  else if (place === 'view') to.setView(from.view.start * ratio, from.view.end * ratio);
  else to.setSelection(from.selection.start * ratio, from.selection.end * ratio);
}
