import { AudioDocument } from '../../audio/audio-document';
import { resampleChannels } from '../../audio/resample';
import type { App } from '../../core/app';
import type { DocumentSource } from '../../core/documents/document';
import { startPacing } from '../../core/pacing';
import { workSideBySide } from '../../core/side-by-side';
import { stripAudioExtension } from '../../files/export/export-names';
import type { FileFlaw } from '../../files/formats/decoded-audio';
import { openAudioFile } from '../../files/open';
import { joinPath, storedVersion } from '../../files/sdk';
import { makeWay } from '../../files/stored-place';
import type { SessionDocument } from '../../session/document';
import type { SourceEntry } from '../../session/format';

/** How many sources are read at a time: each takes several threads and the memory of its samples. */
const room = { jobs: 3 };

export type MediaEntry = { readonly id: string; readonly file?: string; readonly name: string };

/** Where the files are that a session names. */
export interface MediaPlaces {
  /** Finds a file by its path beside the session file. Null where there is none. */
  findMedia(entry: MediaEntry): Promise<Blob | null>;
  /** Whether a file comes from somewhere else than beside the session, so that saving has yet to put it there. */
  isElsewhere?(entry: MediaEntry): boolean;
  /** What is known of a source besides its file, where the session comes from a backup. */
  recover?(entry: SourceEntry): RecoveredMedia;
}

export interface RecoveredMedia {
  /** The open file that the source is. */
  readonly file?: AudioDocument;
  /** The version of the file beside the session that the source is stored in, or was. */
  readonly version?: number;
  /** What is found is newer than that file, which it is still to replace. */
  readonly isNewer?: boolean;
}

type Report = (fraction: number) => void;
type LoadedSource = Parameters<SessionDocument['addSource']>[0];

/** The files behind the sources of a session that opens. They open beside it, so that they can be edited. */
export class MediaLoader {
  readonly #app: App;
  readonly #places: MediaPlaces;
  /** Of the session file, where that is stored. */
  readonly #folder: string | null;
  readonly #signal: AbortSignal;
  readonly #opened: AudioDocument[] = [];
  /** What is read from somewhere else than beside the session, by file. */
  readonly #fromElsewhere = new Map<string, Promise<AudioDocument>>();
  /** The files come into the App in the order of the session, whichever is read first. */
  #earlier: Promise<unknown> = Promise.resolve();

  constructor(app: App, places: MediaPlaces, folder: string | null, signal: AbortSignal) {
    this.#app = app;
    this.#places = places;
    this.#folder = folder;
    this.#signal = signal;
  }

  /** Opens the files, a few at a time. Those that cannot be found or read are left out. */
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
    await workSideBySide(sources, load, { room, signal: this.#signal });
    this.#signal.throwIfAborted();
    return loaded;
  }

  /** Closes what has opened. */
  async close(): Promise<void> {
    for (const document of this.#opened) await this.#app.closeDocument(document, { force: true });
  }

  async #load(
    { sampleRate }: SessionDocument,
    entry: SourceEntry,
    onProgress: Report,
  ): Promise<LoadedSource> {
    const path =
      this.#folder && !this.#places.isElsewhere?.(entry) ? joinPath(this.#folder, entry.file) : null;
    const { file, version, isNewer } = this.#places.recover?.(entry) ?? {};
    const opening = file ?? this.#open(entry, path, onProgress, isNewer);
    this.#earlier = Promise.allSettled([this.#earlier, opening]);
    const document = await opening;
    const { state, source } = document;
    const channels =
      document.sampleRate === sampleRate
        ? state.channels
        : await resampleChannels(state.channels, document.sampleRate, sampleRate, startPacing());
    // What is open with changes, or has another place, is not what the session has stored.
    const isStored = !document.dirty && (!path || path === source.path);
    return {
      id: entry.id,
      name: document.name,
      channels,
      sampleRate: document.sampleRate,
      docId: document.id,
      path: source.path ?? null,
      stateRef: state,
      ...(entry.edited && { render: [] }),
      stored: {
        channels: isStored ? channels : null,
        ...(path && { path, version: version ?? source.modified }),
      },
    };
  }

  /** Opens a file, unless it is open already. `path` is where it is stored. */
  async #open(
    entry: SourceEntry,
    path: string | null,
    onProgress: Report,
    isNewer = false,
  ): Promise<AudioDocument> {
    const earlier = this.#earlier;
    if (path) await makeWay(this.#app, path);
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
    // Beside the session, a name is that of a file. What comes from elsewhere must not pass for another one.
    if (!path) {
      const stem = stripAudioExtension(document.name);
      document.name = this.#app.uniqueName(stem, document.name.slice(stem.length));
    }
    this.#signal.throwIfAborted();
    this.#opened.push(document);
    return this.#app.addDocument(document, { activate: false });
  }

  /** A file that is open already is not opened a second time: the two would save over each other. */
  #findOpen(path: string | null): AudioDocument | undefined {
    const open = path && this.#app.documents.find(({ source }) => source.path === path);
    return open instanceof AudioDocument ? open : undefined;
  }

  /** Sources that share a file, such as the tracks of a take, are edited apart, but have one sound in the memory. */
  #readFromElsewhere(entry: SourceEntry, onProgress: Report): Promise<AudioDocument> {
    const copy = ({ state, info, source }: AudioDocument) =>
      new AudioDocument({ ...state, name: entry.name, info, source });
    const source: DocumentSource = { type: this.#places.recover ? 'recovered' : 'local' };
    const reading = this.#fromElsewhere.get(entry.file)?.then(copy) ?? this.#read(entry, source, onProgress);
    this.#fromElsewhere.set(entry.file, reading);
    return reading;
  }

  async #readStored(entry: SourceEntry, path: string, onProgress: Report): Promise<AudioDocument> {
    // Before the data: what is written in between then counts as newer than what is open.
    const modified = await storedVersion(path);
    return this.#read(entry, { type: 'ombrix', path, modified }, onProgress);
  }

  async #read(entry: SourceEntry, source: DocumentSource, onProgress: Report): Promise<AudioDocument> {
    const data = await this.#places.findMedia(entry);
    if (!data) throw new Error('The file is not there.');
    const onFlaw = (text: string, flaw: FileFlaw) => {
      // That was said when the film came into the session.
      if (flaw !== 'more tracks') this.#app.notify(`"${entry.name}" ${text}`);
    };
    return openAudioFile(data, entry.name, source, { onFlaw, onProgress, signal: this.#signal });
  }
}
