/*
 * Adds markers from a text file, picked locally or from the cloud, to an open document. The file
 * is parsed into rows with times in frames at the document's rate. Rows that start past the end
 * are dropped, the others are merged with the existing markers in a single edit, and a
 * notification tells how many were imported and skipped.
 */
import type { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import { createMarker, sortMarkers } from '../core/documents/markers';
import { pluralize } from '../core/pluralize';
import { runInSlices } from '../core/ui/progress';
import { windowsCodePage } from './code-page';
import { readMarkerFile } from './marker-file';
import { pickLocalFiles } from './pick-files';
import { isCloudSignedIn, pickCloudFiles, readCloudFile } from './sdk';

const extensions = '.csv,.txt,.tsv';
const types = 'text/csv,text/plain,text/tab-separated-values';

/** Adds the markers of a text file to the document. */
export async function importMarkers(document: AudioDocument, app: App): Promise<void> {
  const file = await pickMarkerFile();
  if (!file) return;
  const { state, sampleRate, length } = document;
  const timeFormat = app.prefs.get('timeFormat');
  // Only used for text that has no UTF-16 byte order mark and is not valid UTF-8.
  const codePage = windowsCodePage(navigator.language);
  const options = { ...app.timeOptions(), timeFormat, codePage };
  const list = await runInSlices('Reading Markers', (checkpoint) =>
    readMarkerFile(file, sampleRate, options, checkpoint),
  );
  if (!list) return;
  // A marker exactly at the end is kept, and its duration becomes 0 below.
  const inside = list.markers.filter(({ start }) => start <= length);
  if (inside.length === 0) {
    app.notify('All markers in the file are past the end of this audio.', { error: true });
    return;
  }
  // Cuts durations at the end of the audio: with a length of 48,000, a start of 40,000 and a
  // duration of 20,000 leave 8,000.
  const markers = inside.map((row) =>
    createMarker({ ...row, duration: Math.min(row.duration, length - row.start) }),
  );
  const applied = await document.apply('Import Markers', {
    ...state,
    markers: sortMarkers([...state.markers, ...markers]),
  });
  if (!applied) return;
  const outside = list.markers.length - inside.length;
  // A count of 0 stays in the list as 0, which the filter below removes along with its text.
  const skipped = [
    outside && `${outside} past the end`,
    list.rowsWithoutTime && `${list.rowsWithoutTime} without a time`,
  ];
  const note = skipped.some(Boolean) ? ` (skipped ${skipped.filter(Boolean).join(' and ')})` : '';
  app.notify(`Imported ${pluralize(markers.length, 'marker')}${note}.`);
  app.dock?.openPanel('markers', { focus: false });
}

async function pickMarkerFile(): Promise<Blob | null> {
  if (!isCloudSignedIn()) {
    const [file] = await pickLocalFiles({ accept: `${extensions},${types}`, multiple: false });
    return file ?? null;
  }
  const [item] = await pickCloudFiles({ accept: extensions, multiple: false });
  if (!item || item instanceof File) return item ?? null;
  return item.read ? item.read() : readCloudFile(item.path);
}
