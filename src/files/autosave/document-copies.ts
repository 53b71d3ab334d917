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
  /** The state that these files, or the origins, hold. */
  state: AudioState | null;
  /** The state that was last being written, and when that began. */
  coming?: { readonly state: AudioState; readonly since: number };
  /**
   * Keys of autosaved files that the document's audio came from: of an earlier page, or of a take. They are kept
   * until its own are complete.
   */
  readonly origins: Set<string>;
  /** The state that the origins hold, if they hold all of it. */
  originState: AudioState | null;
}

/** Keeps track of the autosaved files of open documents. It neither writes nor removes any. */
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

  /** Whether the current state of a document is saved, in files of its own or in one that it came from. */
  isComplete({ id, state }: AudioDocument): boolean {
    const copy = this.#copies.get(id);
    return copy?.state === state && (copy.originState === state || copy.origins.size === 0);
  }

  /** Notes that the files of a key hold the same as a document that is not open, a take. */
  noteTake(key: string, take: AudioDocument): void {
    this.#takes.set(take, key);
  }

  /** Keeps the files of a take as its copy, if they are still there and it has no other copy. */
  keepTake(document: AudioDocument): void {
    const key = this.#takes.get(document);
    if (!key || this.#copies.has(document.id) || !this.isNeeded(key)) return;
    const copy = this.of(document);
    copy.origins.add(key);
    copy.state = copy.originState = document.state;
  }

  /** Whether an open document still depends on the files of a key. Those in `done` don't count. */
  isNeeded(key: string, done: readonly DocumentCopy[] = []): boolean {
    return [...this.#copies.values()].some((copy) => copy.origins.has(key) && !done.includes(copy));
  }

  /** Forgets the files of a document. Returns the keys that no other document needs. */
  drop(id: string): string[] {
    const copy = this.#copies.get(id);
    this.#copies.delete(id);
    return copy ? [copy.key, ...copy.origins].filter((key) => !this.isNeeded(key)) : [];
  }

  /** The keys that nothing depends on once these documents are closed. */
  namesLeftBy(documents: readonly AudioDocument[]): string[] {
    const done = documents.map((document) => this.of(document));
    return done.flatMap(({ key, origins }) => [key, ...origins]).filter((key) => !this.isNeeded(key, done));
  }

  /**
   * Where a later page finds the sound of a state, should this one crash: in the copy `key`, if that was written at
   * `since` or later. Until there is one, in the `origins`, if these hold a whole state, as takes do.
   */
  placeOf(
    { id }: AudioDocument,
    state: AudioState,
  ): { key: string; since?: number; origins: string[]; isInOrigins: boolean } {
    const { state: copied, coming, originState, origins = [] } = this.#copies.get(id) ?? {};
    const isComing = coming?.state === state;
    const since = copied === state ? 0 : isComing ? coming.since : undefined;
    // A document with a part of a take would come back with the beginning of the take instead.
    const whole = originState ? [...origins] : [];
    return { key: this.#keyFor(id), since, origins: whole, isInOrigins: originState === state };
  }

  /**
   * Ties copies of an earlier page to the document that holds the same: they are removed once it has its own, or is
   * saved.
   */
  replace(keys: readonly string[], document: AudioDocument): void {
    for (const key of keys) {
      this.of(document).origins.add(key);
      claimCopy(key);
    }
  }

  /**
   * Notes that a document, which was recovered from elsewhere, holds what a copy of an earlier page held at that
   * time.
   */
  standInFor({ key, savedAt }: EarlierCopy, { id }: AudioDocument): void {
    this.#recovered.set(key, { id, savedAt });
  }

  /** The open file that was recovered from a copy, if that was written at `since` or later. */
  findRecovered(app: App, key: string, since = 0): AudioDocument | undefined {
    const { id, savedAt = 0 } = this.#recovered.get(key) ?? {};
    return savedAt >= since ? openAudioDocuments(app).find((document) => document.id === id) : undefined;
  }

  /** The copies of earlier pages that a document was recovered from. */
  earlierOf({ id }: AudioDocument): EarlierCopy[] {
    return [...this.#recovered].flatMap(([key, copy]) =>
      copy.id === id ? { key, savedAt: copy.savedAt } : [],
    );
  }

  #keyFor(id: string): string {
    return `${this.#tab}-${id}`;
  }
}
