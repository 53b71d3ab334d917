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
import { openDialogAccept, pickLocalFiles } from './pick-files';
import { addRecentFile } from './recent';
import { ensureSignedIn, isFolderItem, ombrixSdk, pickCloudFiles, readCloudFile, storedVersion } from './sdk';
import { makeWay } from './stored-place';

/** A file of this device, or one in the storage. */
export type OpenableItem = File | CloudItem;

/** What the openers of one call share. */
export interface OpenContext {
  readonly items: readonly OpenableItem[];
  /** Items that an opener has used itself, such as the media dropped beside a session. They are not opened again. */
  readonly consumed: Set<OpenableItem>;
}

/** Turns a file that is no audio into a document, which the caller adds to the App. */
export type FileOpener = (
  app: App,
  data: Blob,
  name: string,
  source: DocumentSource,
  context: OpenContext,
) => Promise<AppDocument>;

/** Openers by extension, in lower case and without the dot. Features add theirs when they register. */
export const fileOpeners = new Map<string, FileOpener>();

/** Awaited in order after a file was opened as audio. */
export const postOpenHooks = new Set<
  (app: App, document: AudioDocument, data: Blob, name: string, source: DocumentSource) => Promise<void>
>();

/** File > Open. */
export async function openFromPicker(app: App): Promise<AppDocument[]> {
  if (!ombrixSdk()) return openItems(app, await pickLocalFiles());
  if (!(await ensureSignedIn())) return [];
  return openItems(app, await pickCloudFiles({ accept: openDialogAccept() }));
}

/**
 * Opens one item after the other, files with openers of their own first, and says what failed. Cancelling one leaves
 * out those after it. Returns the documents that did open, and those that had been open already: a stored file never
 * has two, which would save over each other.
 */
export async function openItems(
  app: App,
  items: readonly OpenableItem[],
  { activate = true } = {},
): Promise<AppDocument[]> {
  const call: OpenCall = { items, consumed: new Set(), troubles: new Troubles() };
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
  call.troubles.tell(app);
  return opened;
}

/**
 * Reads any audio file into a document of its own, at the rate it was made at. `onFlaw` gets what is wrong with one that
 * could only be read in part.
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
  readonly troubles: Troubles;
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
    if (!(item instanceof File)) await makeWay(app, item.path);
    const read = (!(item instanceof File) && findStored(app, item)) || (await readDocument(app, item, call));
    // Another call may have opened it meanwhile.
    const document = findStored(app, read.source) ?? read;
    if (!app.documents.includes(document)) app.addDocument(document, { activate: false });
    app.setStatus(`Opened in ${((performance.now() - start) / 1000).toFixed(2)} seconds`);
    const { path } = document.source;
    if (path) addRecentFile(app, { name, path });
    return document;
  } catch (error) {
    if (isCancellation(error)) {
      app.setStatus('Cancelled');
      throw error;
    }
    console.error(error);
    call.troubles.add(notOpened, name, describeFailure(error as Error, name));
    app.setStatus(`Could not open ${name}`);
    return null;
  }
}

function findStored(app: App, { path }: { path?: string }): AppDocument | undefined {
  return path ? app.documents.find(({ source }) => source.path === path) : undefined;
}

async function readDocument(app: App, item: OpenableItem, call: OpenCall): Promise<AppDocument> {
  const name = item.name || 'Untitled';
  const [data, source] = await readItem(item);
  const opener = fileOpeners.get(fileExtension(name));
  return opener ? opener(app, data, name, source, call) : openAsAudio(app, data, name, source, call.troubles);
}

/** More files than this make one notice together. */
const mostNotices = 3;

const notOpened = 'could not be opened';

/** What there is to say about the files of one call. */
class Troubles {
  /** Names, each with a sentence, by what the files have in common. */
  readonly #files = new Map<string, [name: string, text: string][]>();

  add(what: string, name: string, text: string): void {
    this.#files.set(what, [...(this.#files.get(what) ?? []), [name, text]]);
  }

  tell(app: App): void {
    for (const [what, files] of this.#files) {
      const error = what === notOpened;
      if (files.length <= mostNotices) {
        for (const [, text] of files) app.notify(text, { error });
        continue;
      }
      const names = listNames(files.map(([name]) => name));
      app.notify(`${files.length} files ${what}: ${names}.`, { error });
    }
  }
}

/** The first few names, and how many others there are. */
function listNames(names: readonly string[]): string {
  const shown = names.slice(0, 3).map((name) => `"${name}"`);
  const rest = names.length - shown.length;
  return rest > 0 ? `${shown.join(', ')} and ${rest} more` : shown.join(', ');
}

/** Browsers hand over a dropped folder as a file that is not there. */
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
  'longer than stated': 'holds more sound than its header tells. All of it was opened.',
  'more behind': 'holds more than its header tells. File > Import > Raw Data may open the rest.',
};

/** The same of many files. */
const commonFlaws: Readonly<Record<FileFlaw, string>> = {
  damaged: 'are damaged or incomplete. What could not be read is silent',
  incomplete: 'are damaged or incomplete. What could not be read is silent',
  'more tracks': 'have several sound tracks, of which one was opened',
  'longer than stated': 'hold more sound than their headers tell. All of it was opened',
  'more behind': 'hold more than their headers tell. File > Import > Raw Data may open the rest',
};

/** In milliseconds, before a dialog shows how far it is. Songs open sooner, and would only make it flash. */
export const openingDelay = 800;

async function openAsAudio(
  app: App,
  data: Blob,
  name: string,
  source: DocumentSource,
  troubles: Troubles,
): Promise<AudioDocument> {
  const { decodeFile } = await import('./decode-file');
  const audio = await runFileTask(
    `Opening ${name}`,
    (onProgress, signal) => decodeFile(data, name, { onProgress, signal }),
    { delay: openingDelay, detail: 'Reading the file...' },
  );
  if (!audio) throw cancellation();
  if (audio.flaw) troubles.add(commonFlaws[audio.flaw], name, `"${name}" ${flawTexts[audio.flaw]}`);
  const document = await createDocument(audio, data, name, source);
  for (const hook of postOpenHooks) await hook(app, document, data, name, source);
  return document;
}

async function readItem(item: OpenableItem): Promise<[data: Blob, source: DocumentSource]> {
  if (item instanceof File) return [item, { type: 'local' }];
  // Before the data: what is written in between then counts as newer than what is open.
  const modified = await storedVersion(item.path);
  const data = item.read ? await item.read() : await readCloudFile(item.path);
  return [data, { type: 'ombrix', path: item.path, uid: item.uid ?? item.id, modified }];
}

function hasOpener({ name }: OpenableItem): boolean {
  return fileOpeners.has(fileExtension(name ?? ''));
}
