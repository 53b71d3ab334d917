import type { AudioDocument } from '../audio/audio-document';
import { highestPeak } from '../audio/peaks';
import { type AudioState, stateLength } from '../audio/state';
import type { App } from '../core/app';
import { cancellation, isCancellation } from '../core/command';
import { queueSave } from '../core/documents/save-queue';
import { failureText } from '../core/failure-text';
import { fileExtension } from '../core/file-names';
import type { FrameRange } from '../core/frame-range';
import { displayPath, isInHostFolder, keepsFilesInBrowser } from '../core/storage-place';
import { confirmDialog } from '../core/ui/dialog';
import { playsThroughRack } from '../effect-ui/rack/rack-store';
import type { CloudItem } from '../host/sdk';
import { texts } from '../host/texts';
import { confirmDownload } from './confirm-download';
import { downloadBlob } from './download';
import { documentExportOptions, fileOptions, rememberFileOptions } from './export/document-options';
import { encodeAudio } from './export/encode-audio';
import { clippingNote, type ExportMode } from './export/export-defaults';
import { formatIdFromFileName, getExportFormat } from './export/export-formats';
import { type ExportOptions, normalizeExportOptions } from './export/export-options';
import { releaseTempFile } from './export/temp-files';
import { writableFormats } from './export/writable-formats';
import { runFileTask } from './file-task';
import { videoExtensions } from './formats/file-types';
import { readMp3Bitrate } from './formats/mp3-bitrate';
import { foreignMetadataOf } from './opened-file';
import { requestPersistentStorage } from './persistent-storage';
import { retryWithFreedQuota } from './quota-error';
import { addRecentFile } from './recent';
import { reportStoredFile } from './replaced-files';
import { retagOwnFile } from './retag-own-file';
import { explainImportedFile, warnOfUnsupportedFields } from './save-notices';
import { askForTarget, confirmNewest } from './save-target';
import { ensureSignedIn, isWriteConflict, joinPath, storedVersion, versionOf, writeCloudFile } from './sdk';
import { settledState } from './settled-state';

declare module '../core/services' {
  interface AppEvents {
    /** A file was saved to a location that the user chose. Without a path: downloaded. */
    exported: [file: ExportedFile];
  }
}

export interface ExportedFile {
  readonly doc: AudioDocument;
  readonly path: string | null;
  readonly fileName: string;
  readonly options: ExportOptions;
  readonly mode: ExportMode;
}

interface SaveOptions {
  readonly saveAs?: boolean;
  readonly copy?: boolean;
  /** The range to write to a copy. */
  readonly range?: FrameRange;
}

/**
 * Saves a document to its own file, or asks for a location if it has none or the format can't store the document.
 * False: the user cancelled. Edits made meanwhile remain unsaved.
 */
export function saveDocument(app: App, document: AudioDocument, options: SaveOptions = {}): Promise<boolean> {
  // A copy doesn't touch the document's own file, so a concurrent Save need not wait for it.
  if (options.copy) return saveDocumentAs(app, document, { mode: 'copy', range: options.range });
  return queueSave(document, (earlier) =>
    earlier ? saveAfter(earlier, app, document, options) : save(app, document, options),
  );
}

async function saveAfter(
  earlier: Promise<boolean>,
  app: App,
  document: AudioDocument,
  options: SaveOptions,
): Promise<boolean> {
  const saved = await earlier.catch(() => false);
  // Pressing Save twice asks once only, even if the user cancels.
  const isDone = !saved || !document.dirty;
  return isDone && !options.saveAs ? saved : save(app, document, options);
}

async function save(app: App, document: AudioDocument, { saveAs }: SaveOptions): Promise<boolean> {
  const options = saveAs ? null : await findFileOptions(document);
  if (!options) return saveDocumentAs(app, document, { mode: 'saveAs' });
  const state = (await ensureSignedIn()) && (await settledState(document));
  if (!state) return false;
  const { name, source } = document;
  const path = source.path!;
  const title = `Saving ${name}`;
  const retagged = await retagOwnFile(document, options).catch(() => null);
  const data = retagged ?? (await encode(title, document, state, options));
  if (!data) return false;
  const delivery = await deliver(app, title, path, name, data, () => confirmNewest(document));
  if (!delivery) return false;
  const { stored } = delivery;
  if (!stored && !(await confirmDownload(app, document, name))) return false;
  document.source = stored ? { ...source, modified: versionOf(stored) } : { type: 'download' };
  document.markSaved(state);
  const clipping = retagged ? '' : clippingNote(highestPeak(state.channels, 0, stateLength(state)), options);
  const result = stored ? savedText(name, path) : `Downloaded ${name}`;
  const rack = playsThroughRack(document) ? ' without applying its Effects Rack' : '';
  app.setStatus(`${result}${rack}${clipping && `. ${clipping}`}`);
  warnOfUnsupportedFields(app, document, options);
  if (stored) {
    reportStoredFile(app, path, document);
    // Awaited, since Save All and Close All continue with the next file, which may open a dialog as well.
    await explainImportedFile(app, path, name).catch((error) =>
      app.notify(failureText(error), { error: true }),
    );
  }
  return true;
}

/** Asks for the name, location and format, and writes the document or a range of it. False: cancelled. */
export async function saveDocumentAs(
  app: App,
  document: AudioDocument,
  { mode = 'export', range }: { mode?: ExportMode; range?: FrameRange } = {},
): Promise<boolean> {
  const target = await askForTarget(app, document, mode, range);
  if (!target) return false;
  const { fileName, options, folder } = target;
  const title = `${mode === 'export' || mode === 'download' ? 'Exporting' : 'Saving'} ${fileName}`;
  const state = await settledState(document);
  const retagged = state && !range && (await retagMp3Copy(document, options).catch(() => null));
  const data = retagged || (state && (await encode(title, document, state, options, range)));
  if (!data) {
    app.setStatus('Cancelled');
    return false;
  }
  const targetPath = folder && joinPath(folder, fileName);
  const delivery = await deliver(app, title, targetPath, fileName, data, target.confirm);
  if (!delivery) return false;
  const { stored } = delivery;
  if (mode === 'saveAs' && !stored && !(await confirmDownload(app, document, fileName))) return false;
  const path = stored && targetPath;
  if (path) addRecentFile(app, { name: fileName, path });
  if (mode === 'saveAs') {
    document.source = path
      ? { type: 'ombrix', path, uid: stored.uid, modified: versionOf(stored) }
      : { type: 'download' };
    Object.assign(document.info, { format: options.format, size: data.size });
    rememberFileOptions(document, options);
    if (!getExportFormat(options.format)?.markers) {
      leftOutMarkers.set(document, new Set(state.markers.map(({ id }) => id)));
    }
    if (document.name !== fileName) document.rename(fileName);
    document.markSaved(state);
  }
  if (path) reportStoredFile(app, path, mode === 'saveAs' ? document : null);
  app.setStatus(stored ? `Saved ${fileName} to ${folderText(folder!)}` : `Downloaded ${fileName}`);
  warnOfUnsupportedFields(app, document, options);
  app.emit('exported', { doc: document, path, fileName, options, mode });
  return true;
}

/** Ids of markers that the document's own file lacks. The user has been told that its format can't store markers. */
const leftOutMarkers = new WeakMap<AudioDocument, ReadonlySet<string>>();

/** Returns the options to overwrite the document's own file. Null: that would lose data of the file or the document. */
async function findFileOptions(document: AudioDocument): Promise<ExportOptions | null> {
  const { type, path = '' } = document.source;
  const format = formatIdFromFileName(path);
  if (type !== 'ombrix' || !format || videoExtensions.includes(fileExtension(path))) return null;
  if (!(await writableFormats()).has(format)) return null;
  const leftOut = leftOutMarkers.get(document);
  const losesMarkers = document.state.markers.some(({ id }) => !leftOut?.has(id));
  if (losesMarkers && !getExportFormat(format)!.markers) return null;
  const wanted = documentExportOptions(document, format);
  const { options } = normalizeExportOptions(format, wanted);
  return options.channels < wanted.channels ? null : options;
}

/**
 * Returns a copy of the document's own MP3 file with new tags, which avoids encoding it again. Null: the audio has
 * changed, or the file doesn't have exactly these options.
 */
async function retagMp3Copy(document: AudioDocument, options: ExportOptions): Promise<Blob | null> {
  const own = options.format === 'mp3' && fileOptions(document, 'mp3');
  const isSameType = own && own.sampleRate === options.sampleRate && own.channels === options.channels;
  // Tags that this program doesn't use would stay in a copy without metadata.
  if (!isSameType || !options.meta) return null;
  const copy = await retagOwnFile(document, options);
  // The remembered bit rate of a file is an approximation if it varies.
  return copy && (await readMp3Bitrate(copy)) === options.settings.bitrate ? copy : null;
}

/** Formats a folder for dialogs and notices. */
export function folderText(folder: string): string {
  const text = displayPath(folder);
  return keepsFilesInBrowser() && !isInHostFolder(folder) ? texts.storedIn(text) : text;
}

/** The status after Save. Renaming a document leaves the name of its file as it is. */
export function savedText(name: string, path: string): string {
  const fileName = path.slice(path.lastIndexOf('/') + 1);
  return `Saved ${name}${fileName === name ? '' : ` as ${fileName}`}`;
}

/** Null: the user cancelled. */
async function encode(
  title: string,
  document: AudioDocument,
  state: AudioState,
  options: ExportOptions,
  range: FrameRange = { start: 0, end: stateLength(state) },
): Promise<Blob | null> {
  const sound = { ...state, length: range.end - range.start };
  const foreign = await foreignMetadataOf(document, sound, options.sampleRate);
  return runFileTask(
    title,
    (onProgress, signal) => encodeAudio({ ...state, ...range, foreign }, options, { onProgress, signal }),
    { allowsSave: true },
  );
}

/**
 * Stores a file, or downloads it if there is no path or the storage rejects it, so that no work is lost. `stored` is
 * null for a download. Resolves to null if the user cancels.
 */
async function deliver(
  app: App,
  title: string,
  path: string | null,
  fileName: string,
  data: Blob,
  confirm: () => Promise<boolean>,
) {
  try {
    const stored = path ? await store(app, title, path, fileName, data, confirm) : null;
    if (!stored) await downloadBlob(data, fileName);
    return { stored };
  } catch (error) {
    if (!isCancellation(error)) throw error;
    app.setStatus('Cancelled');
    return null;
  }
}

/**
 * Writes a file to the storage. Null: that failed, and the user accepts a download instead. `confirm` asks before a
 * newer version is replaced that the user hasn't opened.
 */
async function store(
  app: App,
  title: string,
  path: string,
  fileName: string,
  data: Blob,
  confirm: () => Promise<boolean>,
): Promise<CloudItem | null> {
  requestPersistentStorage();
  try {
    const replaces = (await storedVersion(path)) ?? 0;
    if (!(await confirm())) throw cancellation();
    return await writeWithProgress(title, (signal) =>
      retryWithFreedQuota(app, () => writeCloudFile(path, data, { signal, replaces })),
    );
  } catch (error) {
    // Another tab has written the file at the same time.
    if (isWriteConflict(error)) return store(app, title, path, fileName, data, confirm);
    if (!isCancellation(error) && (await offerDownloadInstead(fileName, error))) return null;
    releaseTempFile(data);
    throw error;
  }
}

/** Asks whether to download a file that could not be stored. */
export function offerDownloadInstead(fileName: string, error: unknown): Promise<boolean> {
  const reason = failureText(error, 'The storage has failed.').replace(/\.?$/, '.');
  return confirmDialog({
    title: 'Download Instead?',
    message: `"${fileName}" could not be stored: ${reason} Do you want to download it?`,
    confirm: 'Download',
  });
}

/**
 * Shows the progress of a write. The result is that of the write itself, even after Cancel: a write to the browser's
 * storage can't be aborted.
 */
async function writeWithProgress<Result>(
  title: string,
  write: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  let writing: Promise<Result>;
  const options = { delay: 600, detail: texts.writing, indeterminate: true, allowsSave: true };
  await runFileTask(title, (_, signal) => (writing = write(signal)), options);
  return writing!;
}
