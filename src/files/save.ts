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
import type { CloudItem } from '../host/sdk';
import { texts } from '../host/texts';
import { downloadBlob } from './download';
import { documentExportOptions, rememberFileOptions } from './export/document-options';
import { dropDraft } from './export/drafts';
import { encodeAudio } from './export/encode-audio';
import { cutPeaksNote, type ExportMode } from './export/export-defaults';
import { formatIdFromFileName, getExportFormat } from './export/export-formats';
import { type ExportOptions, normalizeExportOptions } from './export/export-options';
import { writableFormats } from './export/writable-formats';
import { runFileTask } from './file-task';
import { videoExtensions } from './formats/file-types';
import { withFreedRoom } from './no-room';
import { foreignPartsOf } from './opened-file';
import { keepStorage } from './persistent-storage';
import { addRecentFile } from './recent';
import { reportStoredFile } from './replaced-files';
import { retagOwnFile } from './retag-own-file';
import { explainImportedFile, nameMissingFields } from './save-notices';
import { askForTarget, confirmNewest } from './save-target';
import { ensureSignedIn, isTaken, joinPath, storedVersion, versionOf, writeCloudFile } from './sdk';
import { settledState } from './settled-state';

declare module '../core/services' {
  interface AppEvents {
    /** A file was written somewhere that the user has chosen. Without a path it was a download. */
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
  /** What of the document a copy gets. */
  readonly range?: FrameRange;
}

/**
 * Writes a document to its own file, or asks for one where it has none that can hold it. False when the user
 * cancelled. Edits made meanwhile leave the document changed.
 */
export function saveDocument(app: App, document: AudioDocument, options: SaveOptions = {}): Promise<boolean> {
  // A copy is nothing to the own file, so a Save pressed while it is made neither waits for it nor ends with it.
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
  // Pressing Save twice asks for one file, and who has cancelled it is not asked again.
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
  document.source = stored ? { ...source, modified: versionOf(stored) } : { type: 'download' };
  document.markSaved(state);
  const cut = retagged ? '' : cutPeaksNote(highestPeak(state.channels, 0, stateLength(state)), options);
  app.setStatus(`${stored ? 'Saved' : 'Downloaded'} ${name}${cut && `. ${cut}`}`);
  nameMissingFields(app, document, options);
  if (stored) {
    reportStoredFile(app, path, document);
    explainImportedFile(app, path, name).catch((error) => app.notify(failureText(error), { error: true }));
  }
  return true;
}

/** Asks for name, place and format and writes the document, or a part of it, there. False when cancelled. */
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
  const data = state && (await encode(title, document, state, options, range));
  if (!data) {
    app.setStatus('Cancelled');
    return false;
  }
  const wanted = folder && joinPath(folder, fileName);
  const delivery = await deliver(app, title, wanted, fileName, data, target.confirm);
  if (!delivery) return false;
  const { stored } = delivery;
  const path = stored && wanted;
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
  app.setStatus(stored ? `Saved ${fileName} to ${placeText(folder!)}` : `Downloaded ${fileName}`);
  nameMissingFields(app, document, options);
  app.emit('exported', { doc: document, path, fileName, options, mode });
  return true;
}

/** Markers that the user has saved a document without, having read that its format does not store them. */
const leftOutMarkers = new WeakMap<AudioDocument, ReadonlySet<string>>();

/** How to write the document's own file anew. Null where that would lose what the file or the document has. */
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

/** The place as dialogs name it. */
export function placeText(folder: string): string {
  const text = displayPath(folder);
  return keepsFilesInBrowser() && !isInHostFolder(folder) ? texts.storedIn(text) : text;
}

/** Null when the user cancels. */
async function encode(
  title: string,
  document: AudioDocument,
  state: AudioState,
  options: ExportOptions,
  range: FrameRange = { start: 0, end: stateLength(state) },
): Promise<Blob | null> {
  const sound = { ...state, length: range.end - range.start };
  const foreign = await foreignPartsOf(document, sound, options.sampleRate);
  return runFileTask(
    title,
    (onProgress, signal) => encodeAudio({ ...state, ...range, foreign }, options, { onProgress, signal }),
    { allowsSave: true },
  );
}

/**
 * Stores a file, or hands it over as a download: without a path, and where the storage refuses it, so that no work is
 * thrown away. `stored` is null then. Null when the user cancels.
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
 * Null when the storage refuses the file and the user takes it as a download instead. `confirm` asks about what is there and
 * the user does not know.
 */
async function store(
  app: App,
  title: string,
  path: string,
  fileName: string,
  data: Blob,
  confirm: () => Promise<boolean>,
): Promise<CloudItem | null> {
  keepStorage();
  try {
    const replaces = (await storedVersion(path)) ?? 0;
    if (!(await confirm())) throw cancellation();
    return await showWriting(title, (signal) =>
      withFreedRoom(app, () => writeCloudFile(path, data, { signal, replaces })),
    );
  } catch (error) {
    // Another tab has stored it in this very moment.
    if (isTaken(error)) return store(app, title, path, fileName, data, confirm);
    if (!isCancellation(error) && (await asksForDownload(fileName, error))) return null;
    dropDraft(data);
    throw error;
  }
}

/** Whether the user wants a file, which the storage has refused, as a download: no work is thrown away. */
export function asksForDownload(fileName: string, error: unknown): Promise<boolean> {
  const reason = failureText(error, 'The storage has failed.').replace(/\.?$/, '.');
  return confirmDialog({
    title: 'Download Instead?',
    message: `"${fileName}" could not be stored: ${reason} Do you want to download it?`,
    confirm: 'Download',
  });
}

/** A write that has begun in this browser cannot be stopped: its own end counts, whatever becomes of the dialog. */
async function showWriting<Result>(
  title: string,
  write: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  let writing: Promise<Result>;
  const options = { delay: 600, detail: texts.writing, indeterminate: true, allowsSave: true };
  await runFileTask(title, (_, signal) => (writing = write(signal)), options);
  return writing!;
}
