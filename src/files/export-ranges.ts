import type { AudioDocument } from '../audio/audio-document';
import { highestPeak } from '../audio/peaks';
import { stateLength } from '../audio/state';
import type { App } from '../core/app';
import { nullIfCancelled } from '../core/command';
import { type Marker, markerEnd } from '../core/documents/markers';
import { pluralize } from '../core/pluralize';
import { runConcurrently } from '../core/run-concurrently';
import { selectedMarkerIds } from '../timeline/marker-selection';
import { downloadBlob } from './download';
import {
  type BatchExportSettings,
  buildEncodeOptions,
  normalizeBatchExportSettings,
} from './export/batch-settings';
import { encodeAudio } from './export/encode-audio';
import { clippingNote, droppedChannelsNote } from './export/export-defaults';
import { stripAudioExtension } from './export/export-names';
import type { ExportOptions } from './export/export-options';
import { askRanges } from './export/range-dialog';
import { rangeFileNames } from './export/range-names';
import { runFileTask } from './file-task';
import { dropIsrc } from './formats/tags';
import { writeZip } from './formats/zip';
import { foreignMetadataOf } from './opened-file';
import { requestPersistentStorage } from './persistent-storage';
import { reportStoredFile } from './replaced-files';
import { folderText } from './save';
import { appFolder, ensureSignedIn, joinPath, listCloudFolder, writeCloudFile } from './sdk';
import { settledState } from './settled-state';

/** A range marker and the file to which it is exported. */
interface RangeFile {
  readonly name: string;
  readonly range: Marker;
  /** The number of the range among all ranges, from 1. */
  readonly number: number;
}

/** Asks which ranges to export, and writes each one to a separate file. Ranges with the given ids are preselected. */
export async function exportRangeMarkers(
  app: App,
  document: AudioDocument,
  ids: Iterable<string> = selectedMarkerIds(app),
): Promise<void> {
  const last = normalizeBatchExportSettings(app.prefs.get('batchExport'));
  const markers = document.state.markers.filter(({ duration }) => duration > 0);
  const choice = await askRanges(app, document, markers, new Set(ids), last);
  if (!choice) return;
  const { ranges, location, ...naming } = choice;
  const folder = location === 'ombrix' ? await openFolder(last) : null;
  if (folder === undefined) return;
  const numbered = ranges.map((range) => {
    return { range, name: range.name, number: markers.indexOf(range) + 1 };
  });
  const names = rangeFileNames(numbered, naming, await namesIn(folder));
  const options = buildEncodeOptions(
    { ...last, format: choice.format },
    { sampleRate: document.sampleRate, channels: document.channelCount },
  );
  const files = numbered.map((file, index) => ({ ...file, name: names[index] }));
  const written = await writeRanges(app, document, files, options, folder);
  if (!written) {
    app.setStatus('Cancelled');
    return;
  }
  const { length, state } = document;
  const peaks = ranges.map((range) =>
    highestPeak(state.channels, range.start, Math.min(length, markerEnd(range))),
  );
  const notes = [
    droppedChannelsNote(document.channelCount, options),
    clippingNote(Math.max(...peaks), options),
  ].filter(Boolean);
  if (notes.length > 0) app.notify(notes.join(' '));
  const count = pluralize(files.length, 'file');
  app.setStatus(folder ? `Exported ${count} to ${folderText(folder)}` : `Exported ${count}`);
}

/** Undefined: the user has not signed in. */
async function openFolder({ dir }: BatchExportSettings): Promise<string | undefined> {
  return (await ensureSignedIn()) ? (dir ?? appFolder()) : undefined;
}

/** The file names in a folder, in lower case. Empty if it doesn't exist yet. */
async function namesIn(folder: string | null): Promise<Set<string>> {
  const items = folder ? await listCloudFolder(folder).catch(() => []) : [];
  return new Set(items.map(({ name }) => name.toLowerCase()));
}

/** Writes each range to the folder or, without one, offers all of them as one download. False: the user cancelled. */
async function writeRanges(
  app: App,
  document: AudioDocument,
  files: readonly RangeFile[],
  options: ExportOptions,
  folder: string | null,
): Promise<boolean> {
  const state = await settledState(document);
  if (!state) return false;
  const title = `Exporting ${pluralize(files.length, 'range')}`;
  const encoded = await runFileTask(title, async (report, signal) => {
    const downloads: { name: string; data: Blob }[] = [];
    let done = 0;
    const encode = async ({ name, range, number }: RangeFile, index: number) => {
      const end = Math.min(stateLength(state), markerEnd(range));
      const sound = { ...state, length: end - range.start, markers: [] };
      const foreign = dropIsrc(await foreignMetadataOf(document, sound, options.sampleRate));
      // Players would show the title and track of the whole file for every range.
      const meta = { ...state.meta, title: range.name || `Range ${number}`, track: `${number}` };
      const source = { ...state, meta, markers: [], start: range.start, end, foreign };
      let before = 0;
      const onProgress = (fraction: number) => {
        done += fraction - before;
        before = fraction;
        report(done / files.length);
      };
      const data = await encodeAudio(source, options, { onProgress, signal });
      onProgress(1);
      if (folder) await store(app, joinPath(folder, name), data);
      else downloads[index] = { name, data };
    };
    // Encodes concurrently: with hundreds of short ranges, such as bat calls, the overhead of each would add up to
    // minutes.
    const bytesOf = ({ range }: RangeFile) => 4 * range.duration * document.channelCount;
    await runConcurrently(files, encode, { bytesOf, signal });
    return downloads;
  });
  return encoded !== null && (await nullIfCancelled(download(document, encoded))) !== null;
}

/** Does nothing if all files went to the storage. */
async function download(
  document: AudioDocument,
  files: readonly { name: string; data: Blob }[],
): Promise<void> {
  if (files.length === 1) await downloadBlob(files[0].data, files[0].name);
  else if (files.length > 1) {
    await downloadBlob(await writeZip(files), `${stripAudioExtension(document.name)} Ranges.zip`);
  }
}

async function store(app: App, path: string, data: Blob): Promise<void> {
  requestPersistentStorage();
  await writeCloudFile(path, data, { overwrite: false });
  reportStoredFile(app, path, null);
}
