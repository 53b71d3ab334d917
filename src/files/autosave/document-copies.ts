import { type AudioDocument, openAudioDocuments } from '../../audio/audio-document';
import type { AudioState } from '../../audio/state';
import type { App } from '../../core/app';
import type { EarlierCopy } from './record';
import { claimCopy } from './recovery-claims';
import { SampleFiles } from './sample-files';

/** The autosaved files of an open document. */
export interface DocumentCopy {
  readonly key: string;
  readonly samples: SampleFiles;
  /** The state that is stored in these files or the origins. */
  state: AudioState | null;
  /** The last state of which a write has started, and the time of its start. */
  pending?: { readonly state: AudioState; readonly since: number };
  /**
   * Keys of the autosaved files that the document was recovered from, or of its take. They are kept until its own are
   * complete.
   */
  readonly origins: Set<string>;
  /** The state that is stored in the origins. Null: they don't contain all of it. */
  originState: AudioState | null;
}

/** The bookkeeping of the autosaved files of open documents. Neither writes nor deletes files. */
export class DocumentCopies {
  readonly #tab: string;
  /** By document id. */
  readonly #copies = new Map<string, DocumentCopy>();
  /** The copies of earlier pages that were recovered here, by key. */
  readonly #recovered = new Map<string, { readonly id: string; readonly savedAt: number }>();

  readonly #takes = new WeakMap<AudioDocument, string>();

  constructor(tab: string) {
    this.#tab = tab;
  }

  [Symbol.iterator](): Iterator<[id: string, copy: DocumentCopy]> {
    return this.#copies.entries();
  }

  of({ id }: AudioDocument): DocumentCopy {
    const known = this.#copies.get(id);
    if (known) return known;
    const key = this.#keyFor(id);
    const samples = new SampleFiles(key);
    const copy: DocumentCopy = { key, samples, state: null, origins: new Set(), originState: null };
    this.#copies.set(id, copy);
    return copy;
  }

  /**
   * Whether the current state of a document is autosaved, in files of its own or in those that it was recovered from.
   */
  isComplete({ id, state }: AudioDocument): boolean {
    const copy = this.#copies.get(id);
    return copy?.state === state && (copy.originState === state || copy.origins.size === 0);
  }

  /** Registers the files of a key as the copy of a take that is not open as a document. */
  registerTake(key: string, take: AudioDocument): void {
    this.#takes.set(take, key);
  }

  /** Uses the existing files of a take as its copy, unless it has another one. */
  adoptTakeFile(document: AudioDocument): void {
    const key = this.#takes.get(document);
    if (!key || this.#copies.has(document.id) || !this.isNeeded(key)) return;
    const copy = this.of(document);
    copy.origins.add(key);
    copy.state = copy.originState = document.state;
  }

  /** Whether an open document still depends on the files of a key. Those in `done` are ignored. */
  isNeeded(key: string, done: readonly DocumentCopy[] = []): boolean {
    return [...this.#copies.values()].some((copy) => copy.origins.has(key) && !done.includes(copy));
  }

  /** Forgets the files of a document. Returns the keys that no other document needs. */
  drop(id: string): string[] {
    const copy = this.#copies.get(id);
    this.#copies.delete(id);
    return copy ? [copy.key, ...copy.origins].filter((key) => !this.isNeeded(key)) : [];
  }

  /** Returns the keys that no document depends on once `documents` are closed. */
  keysFreedBy(documents: readonly AudioDocument[]): string[] {
    const done = documents.map((document) => this.of(document));
    return done.flatMap(({ key, origins }) => [key, ...origins]).filter((key) => !this.isNeeded(key, done));
  }

  /**
   * Returns where another page finds the audio of a state after a crash: in the copy `key`, if that was written at
   * `since` or later. Before that, in the `origins`, if these contain a whole state, as takes do.
   */
  locationOf(
    { id }: AudioDocument,
    state: AudioState,
  ): { key: string; since?: number; origins: string[]; isInOrigins: boolean } {
    const { state: copied, pending, originState, origins = [] } = this.#copies.get(id) ?? {};
    const isPending = pending?.state === state;
    const since = copied === state ? 0 : isPending ? pending.since : undefined;
    // Without a whole state in the origins, the start of the take would be recovered instead of the part in the
    // document.
    const whole = originState ? [...origins] : [];
    return { key: this.#keyFor(id), since, origins: whole, isInOrigins: originState === state };
  }

  /**
   * Makes copies of an earlier page the origins of a document with the same audio. They are deleted once it has its own
   * copy or is saved.
   */
  adoptCopies(keys: readonly string[], document: AudioDocument): void {
    for (const key of keys) {
      this.of(document).origins.add(key);
      claimCopy(key);
    }
  }

  /**
   * Registers a document that was recovered from elsewhere as equivalent to the copy that an earlier page wrote at
   * `savedAt`.
   */
  registerRecovered({ key, savedAt }: EarlierCopy, { id }: AudioDocument): void {
    this.#recovered.set(key, { id, savedAt });
  }

  /** Returns the open document that was recovered from a copy written at `since` or later. */
  findRecovered(app: App, key: string, since = 0): AudioDocument | undefined {
    const { id, savedAt = 0 } = this.#recovered.get(key) ?? {};
    return savedAt >= since ? openAudioDocuments(app).find((document) => document.id === id) : undefined;
  }

  /** Returns the copies of earlier pages that a document was recovered from. */
  earlierCopiesOf({ id }: AudioDocument): EarlierCopy[] {
    return [...this.#recovered].flatMap(([key, copy]) =>
      copy.id === id ? { key, savedAt: copy.savedAt } : [],
    );
  }

  #keyFor(id: string): string {
    return `${this.#tab}-${id}`;
  }
}
