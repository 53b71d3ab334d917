import { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';

type SyncedProperty = 'view' | 'selection' | 'cursor';

type SyncedState = Pick<AudioDocument, 'sampleRate' | SyncedProperty>;

const syncedProperties: readonly SyncedProperty[] = ['view', 'selection', 'cursor'];

/** Synchronizes the playhead, selection and view of all open audio files while the setting is on. */
export function syncFiles(app: App): void {
  let syncing = false;
  let previous: AudioDocument | null = null;
  /**
   * The properties as the user last set them. They are the source for files that are activated later, since a shorter
   * file clamps its copy.
   */
  const lastSet = new Map<SyncedProperty, SyncedState>();

  /** Copying emits events, too, which must not be copied back. */
  function copy(from: SyncedState, to: AudioDocument, property: SyncedProperty): void {
    syncing = true;
    copyProperty(from, to, property);
    syncing = false;
  }

  app.on('doc-change', (document, { kind }) => {
    if (syncing || document !== app.active || !(document instanceof AudioDocument)) return;
    // Edits and undo set these properties themselves.
    if (kind === 'edit' || kind === 'history') lastSet.clear();
    const property = syncedProperties.find((shared) => shared === kind);
    if (!property) return;
    const { sampleRate, view, selection, cursor } = document;
    lastSet.set(property, { sampleRate, view, selection, cursor });
    if (!app.prefs.get('syncFiles')) return;
    for (const other of app.documents) {
      if (other instanceof AudioDocument && other !== document) copy(document, other, property);
    }
  });
  app.on('active', (document) => {
    const active = document instanceof AudioDocument ? document : null;
    if (active && previous && app.documents.includes(previous) && app.prefs.get('syncFiles')) {
      for (const property of syncedProperties) copy(lastSet.get(property) ?? previous, active, property);
    } else {
      lastSet.clear();
    }
    previous = active;
  });
}

/** Copies a property, converted to the sample rate of the other file. */
function copyProperty(from: SyncedState, to: AudioDocument, property: SyncedProperty): void {
  const ratio = to.sampleRate / from.sampleRate;
  if (property === 'cursor') to.setCursor(from.cursor * ratio);
  else if (property === 'view') to.setView(from.view.start * ratio, from.view.end * ratio);
  else to.setSelection(from.selection.start * ratio, from.selection.end * ratio);
}
