import { AudioDocument, openAudioDocuments } from '../../audio/audio-document';
import { fitChannels, sliceFrom } from '../../audio/channels';
import type { SampleChannel } from '../../audio/samples';
import type { AudioState } from '../../audio/state';
import type { App } from '../../core/app';
import type { AppDocument } from '../../core/documents/document';
import { createMarker, sortMarkers } from '../../core/documents/markers';
import { liveTabs } from '../../core/live-tabs';
import { keepsFilesInBrowser } from '../../core/storage-place';
import type { RecordedTake, Recording } from '../../recording/recording';
import { findTakeEnd } from '../../recording/take-step';
import { stripAudioExtension } from '../export/export-names';
import { runFileTask } from '../file-task';
import { detachFromFile, hasNewerFile } from '../outdated-documents';
import { requestPersistentStorage } from '../persistent-storage';
import { freeStorageFor, isQuotaError, retryWithFreedQuota } from '../quota-error';
import { markMissingFiles } from '../replaced-files';
import { queueForDeletion, takeDeletionQueue } from './deletion-queue';
import { DocumentCopies } from './document-copies';
import {
  type AutosaveRecord,
  autosaveBytes,
  buildAutosaveRecord,
  type EarlierCopy,
  pickAutosaveDocuments,
} from './record';
import { claimCopy, claimedCopies } from './recovery-claims';
import { blocksOf } from './sample-files';
import type { AutosaveStore } from './store';
import { TakeCopy, type TakeExtent } from './take-copy';

/** The advice for users if autosave fails. */
const saveAdvice = () =>
  keepsFilesInBrowser() ? 'Download your work to keep it.' : 'Save your work to Ombrix or download it.';
const adviceWhileRecording = 'The recording is not affected: save it when it is done.';

/**
 * Keeps copies of unsaved audio and of the running recording in this browser, and recovers those of pages that ended
 * without saving. A copy is deleted when its document is saved or closed.
 */
export class Autosave {
  readonly store: AutosaveStore;
  readonly copies: DocumentCopies;
  readonly #app: App;
  readonly #tab: string;
  /** The copy of the running recording. */
  #take: TakeCopy | null = null;
  #takes = 0;
  /** Takes as separate documents, by the state that the recording produced. */
  readonly #recorded = new WeakMap<AudioState, AudioDocument>();
  /** Resolves when the last take has been written completely. */
  #takeEnd: Promise<unknown> = Promise.resolve();
  /** The last of the queued writes and deletions, which must not overlap. */
  #queue: Promise<unknown> = Promise.resolve();
  #pass: Promise<void> | null = null;
  #interval: number;
  #timer: ReturnType<typeof setInterval> | undefined;
  readonly #warnings = new Set<string>();
  readonly #reportedTooLarge = new Set<string>();

  constructor(app: App, store: AutosaveStore, tab: string, intervalMs: number) {
    this.#app = app;
    this.store = store;
    this.copies = new DocumentCopies(tab);
    this.#tab = tab;
    this.#interval = intervalMs;
    app.on('doc-change', (document, { kind }) => {
      if (kind === 'saved' && !needsCopy(document)) this.#drop(document.id);
    });
    app.on('documents', () => {
      const open = new Set([...app.documents, ...this.#undoneTakes()].map(({ id }) => id));
      for (const [id] of this.copies) if (!open.has(id)) this.#drop(id);
    });
    app.on('take-data', (recording) => void this.#copyTake(recording));
    app.on('take-end', (take) => void this.#endTake(take));
    document.addEventListener('visibilitychange', () => {
      if (document.hidden) void this.#runAgain();
    });
    addEventListener('pagehide', ({ persisted }) => {
      if (!persisted) queueForDeletion(this.#unneededKeys());
    });
    this.start();
  }

  get stopped(): boolean {
    return this.#timer === undefined;
  }

  start(): void {
    this.stop();
    this.#timer = setInterval(() => this.run(), this.#interval);
  }

  /** Ends the timed passes. Copies that exist are still dropped when their documents are saved or closed. */
  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  get interval(): number {
    return this.#interval;
  }

  /** In milliseconds. */
  set interval(interval: number) {
    this.#interval = interval;
    if (!this.stopped) this.start();
  }

  /** Brings the copies up to date now. Joins a pass that is under way. */
  run(): Promise<void> {
    this.#pass ??= this.#updateCopies().finally(() => {
      this.#pass = null;
    });
    return this.#pass;
  }

  /** Waits for a running pass, and then runs another one to include later changes. */
  async #runAgain(): Promise<void> {
    await this.#pass;
    if (!this.stopped) await this.run();
  }

  /** Returns the copies of pages that are closed, the newest first. */
  async check(): Promise<AutosaveRecord[]> {
    await this.discard(takeDeletionQueue().map((key) => ({ key })));
    const records = await this.store.list().catch(() => []);
    const live = await liveTabs(this.#tab);
    const recovered = await claimedCopies();
    const abandoned = records.filter(({ key, session: tab }) => !live.has(tab) && !recovered.has(key));
    // A page may end between writing a copy and deleting the previous one.
    const replaced = records.flatMap(({ replaces = [] }) => replaces);
    const isReplaced = ({ key, savedAt }: EarlierCopy) =>
      replaced.some((copy) => copy.key === key && savedAt <= copy.savedAt);
    await this.discard(abandoned.filter(isReplaced));
    return abandoned
      .filter((record) => !isReplaced(record))
      .toSorted((one, other) => other.savedAt - one.savedAt);
  }

  /**
   * Opens copies as unsaved documents. Their files are kept until this tab has written its own, or the user has saved.
   * Copies that the user cancels are kept for later.
   */
  async recover(records: readonly AutosaveRecord[]): Promise<AudioDocument[]> {
    const recovered: AudioDocument[] = [];
    for (const record of records) {
      try {
        const document = await this.#restore(record);
        if (!document) continue;
        const isOlder = await hasNewerFile(document.source);
        this.#app.addDocument(document, { activate: recovered.length === 0 });
        if (isOlder) detachFromFile(this.#app, document);
        const copy = this.copies.of(document);
        copy.origins.add(record.key);
        copy.originState = document.state;
        claimCopy(record.key);
        for (const earlier of [record, ...(record.replaces ?? [])])
          this.copies.registerRecovered(earlier, document);
        recovered.push(document);
      } catch (error) {
        console.error('[autosave] recovery failed', error);
        this.#app.notify(`"${record.name}" could not be recovered.`, { error: true });
      }
    }
    if (recovered.length > 0) this.run();
    return recovered;
  }

  async discard(records: readonly Pick<AutosaveRecord, 'key'>[]): Promise<void> {
    for (const { key } of records) await this.#remove(key);
  }

  async #updateCopies(): Promise<void> {
    // Not awaited: the storage may be offline.
    void markMissingFiles(this.#app);
    await this.#takeEnd;
    const undone = this.#undoneTakes();
    for (const take of undone) this.copies.adoptTakeFile(take);
    const unsaved = [...openAudioDocuments(this.#app).filter(needsCopy), ...undone];
    const ids = new Set(unsaved.map(({ id }) => id));
    await this.#forgetCleared();
    await this.#copyChanged(unsaved);
    // A take that was undone or redone needs its earlier copy until it has a new one.
    for (const [id] of this.copies) if (!ids.has(id)) this.#drop(id);
  }

  async #copyChanged(unsaved: readonly AudioDocument[]): Promise<void> {
    const changed = unsaved.filter(
      (document) => !this.copies.isComplete(document) && !this.#isOnlyTake(document),
    );
    if (changed.length === 0) return;
    const bytesOf = (document: AudioDocument) => this.copies.of(document).samples.bytesFor(document.state);
    const available = await freeStorageFor(
      this.#app,
      changed.reduce((sum, document) => sum + bytesOf(document), 0),
    );
    for (const document of pickAutosaveDocuments(changed, available, bytesOf)) await this.#write(document);
    for (const document of changed) {
      const isInOrigins = this.copies.of(document).originState === document.state;
      if (!isInOrigins && bytesOf(document) > available) this.#reportTooLarge(document);
    }
  }

  /** Browsers may evict a page's files while it is open. Forgets the missing copies, so that they are written again. */
  async #forgetCleared(): Promise<void> {
    for (const [id, { key, state, origins, originState }] of this.copies) {
      const [kept = key] = state === originState ? origins : [];
      if (state && !(await this.store.has(kept))) this.copies.drop(id);
    }
  }

  async #write(document: AudioDocument): Promise<void> {
    const write = () =>
      this.#enqueue(async () => {
        const isOpen = [...this.#app.documents, ...this.#undoneTakes()].includes(document);
        if (!needsCopy(document) || !isOpen) return;
        requestPersistentStorage();
        const copy = this.copies.of(document);
        const { state } = document;
        const origins = [...copy.origins];
        const record = {
          ...buildAutosaveRecord(document, copy.key, this.#tab),
          replaces: this.copies.earlierCopiesOf(document),
        };
        copy.pending = { state, since: record.savedAt };
        await this.store.write(state, record, copy.samples);
        copy.state = state;
        copy.originState = null;
        for (const key of origins) {
          copy.origins.delete(key);
          if (!this.copies.isNeeded(key)) await this.store.remove(key).catch(() => {});
        }
      });
    await retryWithFreedQuota(this.#app, write).catch((error) => this.#warn(saveAdvice(), error));
  }

  /** Copies a running recording for recovery after a crash. Errors here never stop the recording. */
  async #copyTake(recording: Recording): Promise<void> {
    const { draft } = recording;
    if (this.stopped || !draft) return;
    const begins = !this.#take;
    try {
      this.#take ??= new TakeCopy(recording, draft, `${this.#tab}-take${++this.#takes}`, this.#tab);
      // Copies earlier changes when the recording begins, and not only in the next scheduled pass.
      if (begins) void this.#runAgain();
      await this.#take.update();
    } catch (error) {
      // The next update retries a second later.
      const hasFreed = isQuotaError(error) && (await this.#app.sessionBackup?.freeQuota());
      if (!hasFreed) this.#warn(adviceWhileRecording, error);
    }
  }

  /**
   * The file of a take serves as the copy of documents that hold nothing else. For documents with a part of the take,
   * it is kept until they have copies of their own. A take without a document is kept for the next page.
   */
  async #endTake(take: RecordedTake | null): Promise<void> {
    const copy = this.#take;
    this.#take = null;
    if (!copy) return;
    const files = take?.document ? [take.document, ...documentsContaining(this.#app, take)] : [];
    for (const file of files) this.copies.of(file).origins.add(copy.key);
    const extent = take?.document ? findTakeExtent(take, files) : null;
    const copies = (extent ? files : []).map(
      (document) => [this.copies.of(document), document.state] as const,
    );
    const recorded = new Map(files.map((file) => [file.state, takeAsDocument(take!, file)]));
    this.#takeEnd = copy.end(extent).then(
      () => {
        for (const [file, state] of copies) file.state = file.originState = state;
        for (const [state, file] of recorded) {
          this.#recorded.set(state, file);
          this.copies.registerTake(copy.key, file);
        }
      },
      (error) => this.#warn(adviceWhileRecording, error),
    );
    await this.#takeEnd;
    if (take?.frames === 0) await this.discard([copy]);
    await this.#runAgain();
  }

  /** Notifies the user once per page that autosave fails, with advice. */
  #warn(advice: string, error: unknown): void {
    if (this.#warnings.has(advice)) return;
    this.#warnings.add(advice);
    console.error('[autosave]', error);
    this.#app.notify(`Autosave could not write to this browser's storage. ${advice}`, { error: true });
  }

  #reportTooLarge({ id, name }: AudioDocument): void {
    if (this.#reportedTooLarge.has(id)) return;
    this.#reportedTooLarge.add(id);
    this.#app.notify(`"${name}" is too large for autosave in this browser. ${saveAdvice()}`, { error: true });
  }

  /** Whether a document contains only the running take, which has a copy of its own. */
  #isOnlyTake(document: AudioDocument): boolean {
    const { recorder } = this.#app;
    return (
      this.#take !== null &&
      document === recorder?.document &&
      document.length <= (recorder.take?.length ?? 0)
    );
  }

  /** Recordings that were undone and can still be redone. They are not in the copies of their documents. */
  #undoneTakes(): AudioDocument[] {
    return openAudioDocuments(this.#app).flatMap(({ history }) =>
      history.entries.slice(history.index + 1).flatMap(({ state }) => this.#recorded.get(state) ?? []),
    );
  }

  /** The keys of copies that are useless once the page is closed: those of downloaded files, and of undone takes. */
  #unneededKeys(): string[] {
    const saved = openAudioDocuments(this.#app).filter((document) => !document.dirty && needsCopy(document));
    return this.copies.keysFreedBy([...saved, ...this.#undoneTakes()]);
  }

  #drop(id: string): void {
    for (const key of this.copies.drop(id)) this.#remove(key);
  }

  async #remove(key: string): Promise<void> {
    const remove = async () => {
      // A take's file is locked while it is being written.
      await this.#takeEnd;
      await this.store.remove(key);
    };
    await this.#enqueue(remove).catch(() => {});
  }

  #enqueue(work: () => Promise<void>): Promise<void> {
    const done = this.#queue.then(work);
    this.#queue = done.catch(() => {});
    return done;
  }

  async #restore(record: AutosaveRecord): Promise<AudioDocument | null> {
    const { name, bitDepth, format, exportOptions, source, markers, meta } = record;
    const audio = await runFileTask(
      'Recovering',
      (report, signal) => this.store.readAudio(record, report, signal),
      { detail: name },
    );
    if (!audio) return null;
    const stem = stripAudioExtension(name);
    const isOpen = this.#app.documents.some((open) => source.path && open.source.path === source.path);
    const document = new AudioDocument({
      name: this.#app.uniqueName(stem, name.slice(stem.length)),
      ...audio,
      markers: sortMarkers(markers.map((marker) => createMarker(marker))),
      meta,
      info: { bitDepth, format, ...(exportOptions ? { exportOptions } : {}) },
      source: source.type === 'ombrix' && !isOpen ? source : { type: 'recovered' },
    });
    document.savedState = null;
    return document;
  }
}

/** Returns the open documents that contain audio of a take, such as one per track of a multitrack recording. */
function documentsContaining(app: App, take: RecordedTake): AudioDocument[] {
  const blocks = blocksOf(take.channels);
  return openAudioDocuments(app).filter(({ state }) =>
    [...blocksOf(state.channels)].some((block) => blocks.has(block)),
  );
}

/** Returns a take as a separate document, named after the one that it was recorded into. */
function takeAsDocument(
  { channels, sampleRate }: RecordedTake,
  { name, length }: AudioDocument,
): AudioDocument {
  const isPart = length > channels[0].length;
  const file = new AudioDocument({ name: isPart ? `Recording in ${name}` : name, sampleRate, channels });
  file.savedState = null;
  return file;
}

/** Returns the part of a take that documents consist of. Null: one has other contents, or lacks a second or more. */
function findTakeExtent(
  { channels, sampleRate }: RecordedTake,
  documents: readonly AudioDocument[],
): TakeExtent | null {
  const [{ length: frames, state }] = documents;
  const end = findTakeEnd(channels, state.channels[0])?.takeEnd;
  if (!end || Math.abs(channels[0].length - frames) >= sampleRate) return null;
  // Sessions drop the audio from before playback began. If the input started later, they begin with silence.
  const part = channels.map((channel) => sliceFrom(channel.slice(0, end), end - frames));
  const isPart = ({ state: { channels: own, markers, meta } }: AudioDocument) =>
    markers.length === 0 &&
    Object.keys(meta).length === 0 &&
    describePieces(own) === describePieces(fitChannels({ channels: part }, own.length));
  if (!documents.every(isPart)) return null;
  return {
    frames,
    channels: Math.max(...documents.map(({ channelCount }) => channelCount)),
    bytes: autosaveBytes({ length: end, channelCount: channels.length }),
  };
}

/** Returns a text that is equal for channels with the same samples. */
function describePieces(channels: readonly SampleChannel[]): string {
  const pieces = channels.map((channel) =>
    channel.pieces.map(({ block, offset, length }) => [block.id, offset, length]),
  );
  return JSON.stringify(pieces);
}

/**
 * Whether a document needs a copy. Browsers don't report whether a download has succeeded, so downloaded documents are
 * treated as unsaved.
 */
function needsCopy({ dirty, source }: AppDocument): boolean {
  return dirty || source.type === 'download';
}

declare module '../../core/services' {
  interface AppServices {
    autosave?: Autosave | null;
  }
}
