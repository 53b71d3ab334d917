import { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';

type SharedPlace = 'view' | 'selection' | 'cursor';

type Placed = Pick<AudioDocument, 'sampleRate' | SharedPlace>;

const sharedPlaces: readonly SharedPlace[] = ['view', 'selection', 'cursor'];

/** Keeps the playhead, selection and view of all open audio files at the same time, with the setting on. */
export function syncFiles(app: App): void {
  let syncing = false;
  let previous: AudioDocument | null = null;
  /**
   * Each place as the user last set it. A shorter file takes it only as far as it reaches, and what it makes of it must
   * not come back when the longer one is looked at again.
   */
  const chosen = new Map<SharedPlace, Placed>();

  /** The copies announce themselves as well; those must not travel back. */
  function copy(from: Placed, to: AudioDocument, place: SharedPlace): void {
    syncing = true;
    copyPlace(from, to, place);
    syncing = false;
  }

  app.on('doc-change', (document, { kind }) => {
    if (syncing || document !== app.active || !(document instanceof AudioDocument)) return;
    // These leave all places where they want them.
    if (kind === 'edit' || kind === 'history') chosen.clear();
    const place = sharedPlaces.find((shared) => shared === kind);
    if (!place) return;
    const { sampleRate, view, selection, cursor } = document;
    chosen.set(place, { sampleRate, view, selection, cursor });
    if (!app.prefs.get('syncFiles')) return;
    for (const other of app.documents) {
      if (other instanceof AudioDocument && other !== document) copy(document, other, place);
    }
  });
  app.on('active', (document) => {
    const active = document instanceof AudioDocument ? document : null;
    if (active && previous && app.documents.includes(previous) && app.prefs.get('syncFiles')) {
      for (const place of sharedPlaces) copy(chosen.get(place) ?? previous, active, place);
    } else {
      chosen.clear();
    }
    previous = active;
  });
}

/** Positions are times, so files of another sample rate get the frame at the same time. */
function copyPlace(from: Placed, to: AudioDocument, place: SharedPlace): void {
  const ratio = to.sampleRate / from.sampleRate;
  if (place === 'cursor') to.setCursor(from.cursor * ratio);
  else if (place === 'view') to.setView(from.view.start * ratio, from.view.end * ratio);
  else to.setSelection(from.selection.start * ratio, from.selection.end * ratio);
}
