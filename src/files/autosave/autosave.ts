import type { App } from '../../core/app';
import { AudioDocument } from '../../waveform/audio-document';
import { createMarker, sortMarkers } from '../../waveform/markers';
import { SampleChannel } from '../../waveform/samples';
import type { AudioState } from '../../waveform/state';
import { decodeFile } from '../decode-file';
import { type AutosaveRecord, autosaveBytes, buildAutosaveRecord, pickAutosaveDocuments } from './record';
import type { AutosaveStore } from './store';
import { liveTabs } from './tab-lock';

/** The most that one pass writes, and the most that a document may take. */
const largestPassBytes = 1.5 * 1024 ** 3;
/** How much of the free storage a pass may take. */
const usableShare = 0.8;

/** The files that stand in for an open document should the page crash. */
interface Copy {
  readonly key: string;
  /** What they hold. */
  state: AudioState | null;
  /** Where the document came back from: files of an earlier page, kept until its own are complete. */
  recoveredFrom?: string;
}

/**
 * Keeps copies of changed audio in this browser while the program runs, and gives back those of pages that ended
 * without saving. A copy goes when its document is saved or closed.
 */
export class Autosave {
  readonly store: AutosaveStore;
  readonly #app: App;
  readonly #tab: string;
  /** By document id. */
  readonly #copies = new Map<string, Copy>();
  /** Writes and removals happen one after the other, so that they never meet at the same file. */
  #lastWork: Promise<unknown> = Promise.resolve();
  #pass: Promise<void> | null = null;
  #interval: number;
  #timer: ReturnType<typeof setInterval> | undefined;
  #warned = false;
  readonly #reportedTooLarge = new Set<string>();

  constructor(app: App, store: AutosaveStore, tab: string, intervalMs: number) {
    this.#app = app;
    this.store = store;
    this.#tab = tab;
    this.#interval = intervalMs;
    app.on('doc-change', (document, { kind }) => {
      if (kind === 'saved' && !document.dirty) this.#drop(document.id);
    });
    app.on('documents', () => {
      const open = new Set(app.documents.map(({ id }) => id));
      for (const id of this.#copies.keys()) if (!open.has(id)) this.#drop(id);
    });
    document.addEventListener('visibilitychange', () => {
      if (document.hidden && !this.stopped) this.run();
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

  /** What pages that are gone have left behind, the latest first. */
  async check(): Promise<AutosaveRecord[]> {
    const records = await this.store.list().catch(() => []);
    const live = await liveTabs(this.#tab);
    const recovered = new Set([...this.#copies.values()].map((copy) => copy.recoveredFrom));
    return records
      .filter(({ key, session }) => !live.has(session) && !recovered.has(key))
      .toSorted((one, other) => other.savedAt - one.savedAt);
  }

  /** Opens them as changed documents. Their files stay until this tab has written its own, or the user has saved. */
  async recover(records: readonly AutosaveRecord[]): Promise<AudioDocument[]> {
    const recovered: AudioDocument[] = [];
    for (const record of records) {
      try {
        const document = await this.#restore(record);
        this.#app.addDocument(document, { activate: recovered.length === 0 });
        this.#copies.set(document.id, { ...this.#newCopy(document), recoveredFrom: record.key });
        recovered.push(document);
      } catch (error) {
        console.error('[autosave] recovery failed', error);
        this.#app.notify(`"${record.name}" could not be recovered.`, { error: true });
      }
    }
    if (recovered.length > 0) this.run();
    return recovered;
  }

  async discard(records: readonly AutosaveRecord[]): Promise<void> {
    for (const { key } of records) await this.#remove(key);
  }

  async #updateCopies(): Promise<void> {
    const { documents, recorder } = this.#app;
    const unsaved = documents.filter(
      (document): document is AudioDocument => document instanceof AudioDocument && document.dirty,
    );
    const ids = new Set(unsaved.map(({ id }) => id));
    for (const id of this.#copies.keys()) if (!ids.has(id)) this.#drop(id);
    const changed = unsaved.filter(
      (document) =>
        document !== recorder?.document && document.state !== this.#copies.get(document.id)?.state,
    );
    if (changed.length === 0) return;
    const budget = await findBudget();
    for (const document of pickAutosaveDocuments(changed, budget)) await this.#write(document);
    for (const document of changed) if (autosaveBytes(document) > budget) this.#reportTooLarge(document);
  }

  async #write(document: AudioDocument): Promise<void> {
    try {
      await this.#enqueue(async () => {
        if (!document.dirty || !this.#app.documents.includes(document)) return;
        const copy = this.#copies.get(document.id) ?? this.#newCopy(document);
        this.#copies.set(document.id, copy);
        const { state } = document;
        await this.store.write(state, buildAutosaveRecord(document, copy.key, this.#tab));
        copy.state = state;
        if (copy.recoveredFrom) await this.store.remove(copy.recoveredFrom).catch(() => {});
        copy.recoveredFrom = undefined;
      });
    } catch (error) {
      if (this.#warned) return;
      this.#warned = true;
      console.error('[autosave]', error);
      this.#app.notify(
        "Autosave could not write to this browser's storage. Save your work to Ombrix or download it.",
        { error: true },
      );
    }
  }

  #reportTooLarge({ id, name }: AudioDocument): void {
    if (this.#reportedTooLarge.has(id)) return;
    this.#reportedTooLarge.add(id);
    this.#app.notify(
      `"${name}" is too large for autosave in this browser. Save your work to Ombrix or download it.`,
      { error: true },
    );
  }

  #newCopy({ id }: AudioDocument): Copy {
    return { key: `${this.#tab}-${id}`, state: null };
  }

  #drop(id: string): void {
    const copy = this.#copies.get(id);
    if (!copy) return;
    this.#copies.delete(id);
    this.#remove(copy.key);
    if (copy.recoveredFrom) this.#remove(copy.recoveredFrom);
  }

  async #remove(key: string): Promise<void> {
    await this.#enqueue(() => this.store.remove(key)).catch(() => {});
  }

  #enqueue(work: () => Promise<void>): Promise<void> {
    const done = this.#lastWork.then(work);
    this.#lastWork = done.catch(() => {});
    return done;
  }

  async #restore(record: AutosaveRecord): Promise<AudioDocument> {
    const { name, bitDepth, format, exportOptions, source, markers, meta } = record;
    const audio = await decodeFile(await this.store.readAudio(record.key), name);
    const document = new AudioDocument({
      name: this.#app.uniqueName(name),
      sampleRate: audio.sampleRate,
      channels: audio.channels.map((samples) => SampleChannel.fromSamples(samples)),
      markers: sortMarkers(markers.map((marker) => createMarker(marker))),
      meta,
      info: { bitDepth, format, ...(exportOptions ? { exportOptions } : {}) },
      source: source.type === 'ombrix' ? source : { type: 'recovered' },
    });
    document.savedState = null;
    return document;
  }
}

async function findBudget(): Promise<number> {
  try {
    const { quota, usage = 0 } = await navigator.storage.estimate();
    if (quota) return Math.min(largestPassBytes, Math.max(0, quota - usage) * usableShare);
  } catch {
    // Without an answer the usual budget holds.
  }
  return largestPassBytes;
}

declare module '../../core/services' {
  interface AppServices {
    autosave?: Autosave | null;
  }
}
