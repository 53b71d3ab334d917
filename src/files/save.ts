import type { AudioDocument } from '../audio/audio-document';
import type { AudioState } from '../audio/state';
import type { App } from '../core/app';
import { fileExtension } from '../core/file-names';
import { confirmDialog } from '../core/ui/dialog';
import type { FrameRange } from '../engine/mix/play-path';
import { texts } from '../host/texts';
import { downloadBlob } from './download';
import { documentExportOptions, rememberFileOptions } from './export/document-options';
import { encodeAudio } from './export/encode-audio';
import type { ExportMode } from './export/export-defaults';
import { type ExportChoice, showExportDialog } from './export/export-dialog';
import { formatIdFromFileName } from './export/export-formats';
import { type ExportOptions, normalizeExportOptions } from './export/export-options';
import { writableFormats } from './export/writable-formats';
import { runFileTask } from './file-task';
import { videoExtensions } from './formats/file-types';
import { addRecentFile } from './recent';
import { appFolder, cloudPathExists, ensureSignedIn, joinPath, writeCloudFile } from './sdk';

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

/**
 * Writes a document to its own file, or asks for one where it has none that can hold it. False when the user
 * cancelled. Edits made meanwhile leave the document changed.
 */
export async function saveDocument(
  app: App,
  document: AudioDocument,
  { saveAs = false, copy = false } = {},
): Promise<boolean> {
  const options = saveAs || copy ? null : await findFileOptions(document);
  if (!options) return saveDocumentAs(app, document, { mode: copy ? 'copy' : 'saveAs' });
  if (!(await ensureSignedIn())) return false;
  const { state, name, source } = document;
  const title = `Saving ${name}`;
  const data = await encode(title, state, options);
  if (!data) return false;
  await showWriting(title, writeCloudFile(source.path!, data));
  document.markSaved(state);
  app.setStatus(`Saved ${name}`);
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
  const { state } = document;
  const title = `${mode === 'export' || mode === 'download' ? 'Exporting' : 'Saving'} ${fileName}`;
  const data = await encode(title, state, options, range);
  if (!data) {
    app.setStatus('Cancelled');
    return false;
  }
  const wanted = folder && joinPath(folder, fileName);
  const stored = wanted ? await store(title, wanted, fileName, data) : null;
  if (!stored) await showWriting(title, downloadBlob(data, fileName));
  const path = stored && wanted;
  if (path) addRecentFile(app, { name: fileName, path });
  if (mode === 'saveAs') {
    document.source = path ? { type: 'ombrix', path, uid: stored?.uid } : { type: 'download' };
    Object.assign(document.info, { format: options.format, size: data.size });
    rememberFileOptions(document, options);
    if (document.name !== fileName) document.rename(fileName);
    document.markSaved(state);
  }
  app.setStatus(stored ? `Saved ${fileName} to ${folder}` : `Downloaded ${fileName}`);
  app.emit('exported', { doc: document, path, fileName, options, mode });
  return true;
}

/** How to write the document's own file anew. Null where that would lose what the file or the document has. */
async function findFileOptions(document: AudioDocument): Promise<ExportOptions | null> {
  const { type, path = '' } = document.source;
  const format = formatIdFromFileName(path);
  if (type !== 'ombrix' || !format || videoExtensions.includes(fileExtension(path))) return null;
  if (!(await writableFormats()).has(format)) return null;
  const wanted = documentExportOptions(document, format);
  const { options } = normalizeExportOptions(format, wanted);
  return options.channels < wanted.channels ? null : options;
}

interface Target extends ExportChoice {
  /** Null for a download. */
  readonly folder: string | null;
}

/** Shows the dialog again, as it was filled in, until the file has a place to go. Null when cancelled. */
async function askForTarget(
  app: App,
  document: AudioDocument,
  mode: ExportMode,
  { start, end }: FrameRange = { start: 0, end: document.length },
): Promise<Target | null> {
  let previous: ExportChoice | null = null;
  for (;;) {
    const choice = await showExportDialog(app, document, { mode, frames: end - start, previous });
    if (!choice) return null;
    const { location, fileName } = choice;
    if (location.type === 'download') return { ...choice, folder: null };
    if (await ensureSignedIn()) {
      const folder = location.dir ?? (await appFolder());
      const path = joinPath(folder, fileName);
      const isOwn = mode === 'saveAs' && path === document.source.path;
      if (isOwn || !(await cloudPathExists(path)) || (await confirmReplace(fileName, folder))) {
        return { ...choice, folder };
      }
    } else {
      app.notify(`${texts.storageMissing}. Выберите This device.`, { error: true });
    }
    previous = choice;
  }
}

function confirmReplace(fileName: string, folder: string): Promise<boolean> {
  return confirmDialog({
    title: 'Replace File?',
    message: `"${fileName}" already exists in ${folder}. Do you want to replace it?`,
    confirm: 'Replace',
    danger: true,
  });
}

/** Null when the user cancels. */
function encode(
  title: string,
  state: AudioState,
  options: ExportOptions,
  range?: FrameRange,
): Promise<Blob | null> {
  return runFileTask(title, (onProgress, signal) =>
    encodeAudio({ ...state, ...range }, options, { onProgress, signal }),
  );
}

/** Null when the storage refuses the file and the user takes it as a download instead: no work is thrown away. */
async function store(title: string, path: string, fileName: string, data: Blob) {
  try {
    return await showWriting(title, writeCloudFile(path, data));
  } catch (error) {
    const reason = (error as Error).message.replace(/\.?$/, '.');
    const download = await confirmDialog({
      title: 'Download Instead?',
      message: `"${fileName}" could not be stored: ${reason} Do you want to download it?`,
      confirm: 'Download',
    });
    if (!download) throw error;
    return null;
  }
}

/** A write that has begun cannot be stopped: its own end counts, whatever becomes of the dialog. */
async function showWriting<Result>(title: string, writing: Promise<Result>): Promise<Result> {
  await runFileTask(title, () => writing, { delay: 600, detail: texts.writing, indeterminate: true });
  return writing;
}
