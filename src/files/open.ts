import { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import { cancellation, isCancellation } from '../core/command';
import type { AppDocument, DocumentSource } from '../core/documents/document';
import { createMarker, sortMarkers } from '../core/documents/markers';
import { failureText } from '../core/failure-text';
import { fileExtension } from '../core/file-names';
import { twoDigits } from '../core/numbers';
import type { CloudItem } from '../host/sdk';
import { runFileTask } from './file-task';
import type { DecodeControls, FileFlaw, OpenedAudio } from './formats/decoded-audio';
import { detachOutdated } from './outdated-documents';
import { openDialogAccept, pickLocalFiles } from './pick-files';
import { addRecentFile } from './recent';
import { ensureSignedIn, isFolderItem, ombrixSdk, pickCloudFiles, readCloudFile, storedVersion } from './sdk';

/** A file of this device, or an item of the storage. */
export type OpenableItem = File | CloudItem;

/** Shared by all openers during one call of `openItems`. */
export interface OpenContext {
  readonly items: readonly OpenableItem[];
  /**
   * Items that an opener has already used, such as media dropped together with their session. They are not opened
   * again.
   */
  readonly consumed: Set<OpenableItem>;
}

/** Reads a file that is not audio into a document. The caller adds it to the App. */
export type FileOpener = (
  app: App,
  data: Blob,
  name: string,
  source: DocumentSource,
  context: OpenContext,
) => Promise<AppDocument>;

/** Openers by file extension, in lower case without the dot. Features register theirs here. */
export const fileOpeners = new Map<string, FileOpener>();

/** Hooks that run in order after a file was opened as audio. */
export const postOpenHooks = new Set<
  (app: App, document: AudioDocument, data: Blob, name: string, source: DocumentSource) => Promise<void>
>();

/** Shows the file picker, and opens the chosen files. */
export async function openFromPicker(app: App): Promise<AppDocument[]> {
  if (!ombrixSdk()) return openItems(app, await pickLocalFiles());
  if (!(await ensureSignedIn())) return [];
  return openItems(app, await pickCloudFiles({ accept: openDialogAccept() }));
}

/**
 * Opens items one after the other, those with a registered opener first, and reports which of them failed. If the user
 * cancels one, the rest is skipped. Returns the new documents, and those that were already open: two documents of one
 * stored file would overwrite each other.
 */
export async function openItems(
  app: App,
  items: readonly OpenableItem[],
  { activate = true, isRecent = activate }: { activate?: boolean; isRecent?: boolean } = {},
): Promise<AppDocument[]> {
  const call: OpenCall = { items, consumed: new Set(), problems: new ProblemCollector(), isRecent };
  const opened: AppDocument[] = [];
  const [withOpener, others] = [items.filter(hasOpener), items.filter((item) => !hasOpener(item))];
  for (const item of [...withOpener, ...others]) {
    if (call.consumed.has(item)) continue;
    try {
      const document = await openItem(app, item, call);
      if (!document) continue;
      if (activate && opened.length === 0) app.activate(document);
      opened.push(document);
    } catch (error) {
      if (isCancellation(error)) break;
      throw error;
    }
  }
  call.problems.report(app);
  return opened;
}

/**
 * Decodes any audio file to a new document at its own sample rate. `onFlaw` is called if the file could only be read in
 * part.
 */
export async function openAudioFile(
  data: Blob,
  name: string,
  source: DocumentSource = { type: 'local' },
  { onFlaw, ...controls }: DecodeControls & { onFlaw?(text: string, flaw: FileFlaw): void } = {},
): Promise<AudioDocument> {
  const { decodeFile } = await import('./decode-file');
  const audio = await decodeFile(data, name, controls);
  if (audio.flaw) onFlaw?.(flawTexts[audio.flaw], audio.flaw);
  return createDocument(audio, data, name, source);
}

async function createDocument(
  audio: OpenedAudio,
  data: Blob,
  name: string,
  source: DocumentSource,
): Promise<AudioDocument> {
  const markers = audio.markers.map((marker, index) =>
    createMarker({ ...marker, name: marker.name || `Marker ${twoDigits(index + 1)}` }),
  );
  const document = new AudioDocument({
    name,
    sampleRate: audio.sampleRate,
    channels: audio.channels,
    markers: sortMarkers(markers),
    meta: audio.meta,
    info: { bitDepth: audio.bitDepth, format: audio.format, size: data.size },
    source,
  });
  const { rememberOpenedFile } = await import('./opened-file');
  await rememberOpenedFile(document, data);
  return document;
}

interface OpenCall extends OpenContext {
  readonly problems: ProblemCollector;
  /** Whether File > Open Recent lists the files. A session's media would push the sessions out of the list. */
  readonly isRecent: boolean;
}

async function openItem(app: App, item: OpenableItem, call: OpenCall): Promise<AppDocument | null> {
  const start = performance.now();
  const name = item.name || 'Untitled';
  app.setStatus(`Opening ${name}...`);
  if (!(item instanceof File) && isFolderItem(item)) {
    app.notify(`"${name}" is a folder. Open audio files from it in the Media Browser.`);
    return null;
  }
  try {
    if (!(item instanceof File)) await detachOutdated(app, item.path);
    const read =
      (!(item instanceof File) && findOpenDocument(app, item)) || (await readDocument(app, item, call));
    // A concurrent call may have opened it meanwhile.
    const document = findOpenDocument(app, read.source) ?? read;
    if (!app.documents.includes(document)) app.addDocument(document, { activate: false });
    app.setStatus(`Opened in ${((performance.now() - start) / 1000).toFixed(2)} seconds`);
    const { path } = document.source;
    if (path && call.isRecent) addRecentFile(app, { name, path });
    return document;
  } catch (error) {
    if (isCancellation(error)) {
      app.setStatus('Cancelled');
      throw error;
    }
    console.error(error);
    call.problems.add(notOpened, name, describeFailure(error as Error, name));
    app.setStatus(`Could not open ${name}`);
    return null;
  }
}

function findOpenDocument(app: App, { path }: { path?: string }): AppDocument | undefined {
  return path ? app.documents.find(({ source }) => source.path === path) : undefined;
}

async function readDocument(app: App, item: OpenableItem, call: OpenCall): Promise<AppDocument> {
  const name = item.name || 'Untitled';
  const [data, source] = await readItem(item);
  const opener = fileOpeners.get(fileExtension(name));
  return opener ? opener(app, data, name, source, call) : openAsAudio(app, data, name, source, call.problems);
}

/** If more files than this have the same problem, one notice lists them. */
const maxNotices = 3;

const notOpened = 'could not be opened';

/** Collects the problems of all files of one call, to report them together. */
class ProblemCollector {
  /** File names and notices, by the kind of problem. */
  readonly #files = new Map<string, [name: string, text: string][]>();

  add(groupText: string, name: string, text: string): void {
    this.#files.set(groupText, [...(this.#files.get(groupText) ?? []), [name, text]]);
  }

  report(app: App): void {
    for (const [groupText, files] of this.#files) {
      const error = groupText === notOpened;
      if (files.length <= maxNotices) {
        for (const [, text] of files) app.notify(text, { error });
        continue;
      }
      const names = listNames(files.map(([name]) => name));
      app.notify(`${files.length} files ${groupText}: ${names}.`, { error });
    }
  }
}

/** Formats the first few names, and the number of others. */
function listNames(names: readonly string[]): string {
  const shown = names.slice(0, 3).map((name) => `"${name}"`);
  const rest = names.length - shown.length;
  return rest > 0 ? `${shown.join(', ')} and ${rest} more` : shown.join(', ');
}

/** Browsers provide a dropped folder as a file that can't be read. */
function describeFailure(error: Error, name: string): string {
  if (['NotFoundError', 'NotReadableError'].includes(error.name)) {
    return `"${name}" could not be read. It may be a folder, or have been moved.`;
  }
  const text = failureText(error, `Could not open ${name}.`);
  return text.includes(name) ? text : `"${name}": ${text}`;
}

const flawTexts: Readonly<Record<FileFlaw, string>> = {
  damaged: 'is damaged. What could not be read is silent.',
  incomplete: 'is incomplete: its end is missing.',
  'more tracks': 'has several sound tracks. One of them was opened.',
  'longer than declared': 'holds more sound than its header tells. All of it was opened.',
  'trailing data': 'holds more than its header tells. File > Import > Raw Data may open the rest.',
};

/** The text of each flaw in a notice about several files. */
const groupFlawTexts: Readonly<Record<FileFlaw, string>> = {
  damaged: 'are damaged or incomplete. What could not be read is silent',
  incomplete: 'are damaged or incomplete. What could not be read is silent',
  'more tracks': 'have several sound tracks, of which one was opened',
  'longer than declared': 'hold more sound than their headers tell. All of it was opened',
  'trailing data': 'hold more than their headers tell. File > Import > Raw Data may open the rest',
};

/** The delay before the progress dialog appears, in milliseconds. Without it, the dialog would flash for every song. */
export const openingProgressDelay = 800;

async function openAsAudio(
  app: App,
  data: Blob,
  name: string,
  source: DocumentSource,
  problems: ProblemCollector,
): Promise<AudioDocument> {
  const { decodeFile } = await import('./decode-file');
  const audio = await runFileTask(
    `Opening ${name}`,
    (onProgress, signal) => decodeFile(data, name, { onProgress, signal }),
    { delay: openingProgressDelay, detail: 'Reading the file...' },
  );
  if (!audio) throw cancellation();
  if (audio.flaw) problems.add(groupFlawTexts[audio.flaw], name, `"${name}" ${flawTexts[audio.flaw]}`);
  const document = await createDocument(audio, data, name, source);
  for (const hook of postOpenHooks) await hook(app, document, data, name, source);
  return document;
}

async function readItem(item: OpenableItem): Promise<[data: Blob, source: DocumentSource]> {
  if (item instanceof File) return [item, { type: 'local' }];
  // Read before the data, so that a write in between counts as a newer version.
  const modified = await storedVersion(item.path);
  const data = item.read ? await item.read() : await readCloudFile(item.path);
  return [data, { type: 'ombrix', path: item.path, uid: item.uid ?? item.id, modified }];
}

function hasOpener({ name }: OpenableItem): boolean {
  return fileOpeners.has(fileExtension(name ?? ''));
}
