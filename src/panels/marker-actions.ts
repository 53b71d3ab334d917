import type { BatchSource } from '../analysis/batch/items';
import { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import { markerEnd } from '../core/documents/markers';
import { pluralize } from '../core/pluralize';
import { addToBatch } from './batch-items';
import { appendToPlaylist, playlistOf, setPlaylist } from './playlist';

/** An action on the selected markers, for a button or a menu item of the Markers panel. */
export interface MarkerAction {
  label: string;
  shortcut?: string;
  enabled: boolean;
  run(): unknown;
}

/** Returns an action that runs a command on these markers. */
export function commandAction(
  { commands }: App,
  id: string,
  ids: readonly string[],
  label = commands.label(id),
): MarkerAction {
  return {
    label,
    shortcut: commands.shortcutLabel(id),
    enabled: commands.isEnabled(id, { ids }),
    run: () => commands.run(id, { ids }),
  };
}

export function playlistAction(app: App, document: AppDocument | null, ids: readonly string[]): MarkerAction {
  return {
    label: 'Add to Playlist',
    enabled: document !== null && ids.length > 0 && app.panels.has('playlist'),
    run() {
      setPlaylist(document!, appendToPlaylist(playlistOf(document!), ids));
      app.emit('playlist', document!);
      app.dock?.openPanel('playlist', { focus: false });
      app.setStatus(`Added ${pluralize(ids.length, 'marker')} to the playlist`);
    },
  };
}

/** Sends the selected ranges to Batch Process, or all of them if nothing is selected. */
export function batchAction(app: App, document: AppDocument | null, ids: readonly string[]): MarkerAction {
  const ranges = document instanceof AudioDocument ? batchRanges(document, ids) : [];
  return {
    label: 'Send Ranges to Batch Process',
    enabled: ranges.length > 0 && app.panels.has('batch'),
    run: () => addToBatch(app, ranges),
  };
}

function batchRanges(doc: AudioDocument, ids: readonly string[]): BatchSource[] {
  const chosen = new Set(ids);
  const base = doc.name.replace(/\.[a-z0-9]{1,5}$/i, '');
  return doc.state.markers
    .filter(({ id, duration }) => duration > 0 && (chosen.size === 0 || chosen.has(id)))
    .map((marker, i) => ({
      type: 'range',
      doc,
      start: marker.start,
      end: markerEnd(marker),
      name: `${base} ${marker.name || `Range ${i + 1}`}`,
    }));
}
