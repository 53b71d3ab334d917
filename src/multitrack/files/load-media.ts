import { AudioDocument } from '../../audio/audio-document';
import { resampleChannels } from '../../audio/resample';
import type { App } from '../../core/app';
import type { DocumentSource } from '../../core/documents/document';
import { runConcurrently } from '../../core/run-concurrently';
import { createYielder } from '../../core/yielder';
import { stripAudioExtension } from '../../files/export/export-names';
import type { FileFlaw } from '../../files/formats/decoded-audio';
import { openAudioFile } from '../../files/open';
import { detachOutdated } from '../../files/outdated-documents';
import { joinPath, storedVersion } from '../../files/sdk';
import type { SessionDocument } from '../../session/document';
import type { SourceEntry } from '../../session/format';

/** The limit of concurrent reads. Each takes several threads and the memory of its samples. */
const limits = { jobs: 3 };

export type MediaEntry = { readonly id: string; readonly file?: string; readonly name: string };

/** Locates the media files of a session. */
export interface MediaLocator {
  /** Finds a file by its path relative to the session file. Null: not found. */
  findMedia(entry: MediaEntry): Promise<Blob | null>;
  /** Whether a file is not stored next to the session, so that saving has to copy it there. */
  isElsewhere?(entry: MediaEntry): boolean;
  /** For a session from a backup: additional information about a source. */
  recover?(entry: SourceEntry): RecoveredMedia;
}

export interface RecoveredMedia {
  /** The open document of the source. */
  readonly file?: AudioDocument;
  /** The version of the file next to the session in which the source is or was stored. */
  readonly version?: number;
  /** Whether the audio is newer than that file, and has to replace it. */
  readonly isNewer?: boolean;
}

type Report = (fraction: number) => void;
type LoadedSource = Parameters<SessionDocument['addSource']>[0];

/** Loads the media of a session. The files are opened as documents, too, so that they can be edited. */
export class MediaLoader {
  readonly #app: App;
  readonly #locator: MediaLocator;
  /** The folder of the session file. Null: it is not stored. */
  readonly #folder: string | null;
  readonly #signal: AbortSignal;
  readonly #opened: AudioDocument[] = [];
  /** Files that are not stored next to the session, by path. */
  readonly #unstoredFiles = new Map<string, Promise<AudioDocument>>();
  /**
   * Resolves when all earlier files are open: documents are added in the order of the session, whichever is read first.
   */
  #earlier: Promise<unknown> = Promise.resolve();

  constructor(app: App, locator: MediaLocator, folder: string | null, signal: AbortSignal) {
    this.#app = app;
    this.#locator = locator;
    this.#folder = folder;
    this.#signal = signal;
  }

  /** Opens the files concurrently. Leaves out those that can't be found or read. */
  async open(
    session: SessionDocument,
    sources: readonly SourceEntry[],
    report: Report,
  ): Promise<Map<string, LoadedSource>> {
    const loaded = new Map<string, LoadedSource>();
    const shares = new Map<SourceEntry, number>();
    const load = async (entry: SourceEntry) => {
      const reportShare = (fraction: number) => {
        shares.set(entry, fraction);
        report([...shares.values()].reduce((sum, share) => sum + share, 0) / sources.length);
      };
      try {
        loaded.set(entry.id, await this.#load(session, entry, reportShare));
      } catch (error) {
        this.#signal.throwIfAborted();
        console.error('[session]', entry.name, error);
      }
      reportShare(1);
    };
    await runConcurrently(sources, load, { limits, signal: this.#signal });
    this.#signal.throwIfAborted();
    return loaded;
  }

  /** Closes all documents that were opened. */
  async close(): Promise<void> {
    for (const document of this.#opened) await this.#app.closeDocument(document, { force: true });
  }

  async #load(
    { sampleRate }: SessionDocument,
    entry: SourceEntry,
    onProgress: Report,
  ): Promise<LoadedSource> {
    const path =
      this.#folder && !this.#locator.isElsewhere?.(entry) ? joinPath(this.#folder, entry.file) : null;
    const { file, version, isNewer } = this.#locator.recover?.(entry) ?? {};
    const opening = file ?? this.#open(entry, path, onProgress, isNewer);
    this.#earlier = Promise.allSettled([this.#earlier, opening]);
    const document = await opening;
    const { state, source } = document;
    const channels =
      document.sampleRate === sampleRate
        ? state.channels
        : await resampleChannels(state.channels, document.sampleRate, sampleRate, createYielder());
    // A document with unsaved changes, or from another place, differs from the session's stored file.
    const isStored = !document.dirty && (!path || path === source.path);
    return {
      id: entry.id,
      name: document.name,
      channels,
      sampleRate: document.sampleRate,
      docId: document.id,
      path: source.path ?? null,
      stateRef: state,
      stored: {
        channels: isStored ? channels : null,
        stateRef: isStored ? state : undefined,
        ...(path && { path, version: version ?? source.modified }),
      },
    };
  }

  /** Opens a file, unless it is open already. `path` is null for files that are not stored next to the session. */
  async #open(
    entry: SourceEntry,
    path: string | null,
    onProgress: Report,
    isNewer = false,
  ): Promise<AudioDocument> {
    const earlier = this.#earlier;
    if (path) await detachOutdated(this.#app, path);
    const open = this.#findOpen(path);
    if (open) return open;
    const document = await (path
      ? this.#readStored(entry, path, onProgress)
      : this.#readFromElsewhere(entry, onProgress));
    await earlier;
    // Another call may have opened it meanwhile.
    const other = this.#findOpen(path);
    if (other) return other;
    if (isNewer) document.savedState = null;
    // Files from elsewhere get a unique name, so that they are not mistaken for one next to the session.
    if (!path) {
      const stem = stripAudioExtension(document.name);
      document.name = this.#app.uniqueName(stem, document.name.slice(stem.length));
    }
    this.#signal.throwIfAborted();
    this.#opened.push(document);
    return this.#app.addDocument(document, { activate: false });
  }

  /** Finds the open document of a file. Two documents of one file would overwrite each other. */
  #findOpen(path: string | null): AudioDocument | undefined {
    const open = path && this.#app.documents.find(({ source }) => source.path === path);
    return open instanceof AudioDocument ? open : undefined;
  }

  /** Sources that share a file, such as the tracks of a take, get separate documents that share their samples. */
  #readFromElsewhere(entry: SourceEntry, onProgress: Report): Promise<AudioDocument> {
    const copy = ({ state, info, source }: AudioDocument) =>
      new AudioDocument({ ...state, name: entry.name, info, source });
    const source: DocumentSource = { type: this.#locator.recover ? 'recovered' : 'local' };
    const reading = this.#unstoredFiles.get(entry.file)?.then(copy) ?? this.#read(entry, source, onProgress);
    this.#unstoredFiles.set(entry.file, reading);
    return reading;
  }

  async #readStored(entry: SourceEntry, path: string, onProgress: Report): Promise<AudioDocument> {
    // Read before the data, so that a write in between counts as newer.
    const modified = await storedVersion(path);
    return this.#read(entry, { type: 'ombrix', path, modified }, onProgress);
  }

  async #read(entry: SourceEntry, source: DocumentSource, onProgress: Report): Promise<AudioDocument> {
    const data = await this.#locator.findMedia(entry);
    if (!data) throw new Error('The file is not there.');
    const onFlaw = (text: string, flaw: FileFlaw) => {
      // This was reported when the video was imported.
      if (flaw !== 'more tracks') this.#app.notify(`"${entry.name}" ${text}`);
    };
    return openAudioFile(data, entry.name, source, { onFlaw, onProgress, signal: this.#signal });
  }
}
