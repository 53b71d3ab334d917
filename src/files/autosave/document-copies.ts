import { type AudioDocument, openAudioDocuments } from '../../audio/audio-document';
import type { AudioState } from '../../audio/state';
import type { App } from '../../core/app';
import type { EarlierCopy } from './record';
import { claimCopy } from './recovery-claims';
import { SampleFiles } from './sample-files';

/** The files that stand in for an open document should the page crash. */
export interface DocumentCopy {
  readonly key: string;
  readonly samples: SampleFiles;
  /** What they, or the origins, hold. */
  state: AudioState | null;
  /** What was last on its way there, and since when. */
  coming?: { readonly state: AudioState; readonly since: number };
  /** Files that the document's audio came from: of an earlier page, or a take's. They stay until its own are complete. */
  readonly origins: Set<string>;
  /** What those hold, where it is all of a state. */
  originState: AudioState | null;
}

/** Knows which files hold the sound of which open documents. It touches none of them. */
export class DocumentCopies {
  readonly #tab: string;
  /** By document id. */
  readonly #copies = new Map<string, DocumentCopy>();
  /** The copies of earlier pages that came back here, by their names. */
  readonly #recovered = new Map<string, { readonly id: string; readonly savedAt: number }>();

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

  /** Whether all of a document is in files of its own, or in one that it came from. */
  isComplete({ id, state }: AudioDocument): boolean {
    const copy = this.#copies.get(id);
    return copy?.state === state && (copy.originState === state || copy.origins.size === 0);
  }

  /** Whether a document's audio is in files of that name, and may be nowhere else. */
  isNeeded(key: string, done: readonly DocumentCopy[] = []): boolean {
    return [...this.#copies.values()].some((copy) => copy.origins.has(key) && !done.includes(copy));
  }

  /** Forgets what there is of a document, and names the files that nobody needs any more. */
  drop(id: string): string[] {
    const copy = this.#copies.get(id);
    this.#copies.delete(id);
    return copy ? [copy.key, ...copy.origins].filter((key) => !this.isNeeded(key)) : [];
  }

  /** The names of the files that nobody needs once these documents do without theirs. */
  namesLeftBy(documents: readonly AudioDocument[]): string[] {
    const done = documents.map((document) => this.of(document));
    return done.flatMap(({ key, origins }) => [key, ...origins]).filter((key) => !this.isNeeded(key, done));
  }

  /**
   * Where a later page finds a document's sound, should this one end badly: in a copy that was made `since` then, or is
   * yet to be made. Until there is one, in the files that it came from, which may hold all of it, as takes do.
   */
  placeOf(
    { id }: AudioDocument,
    state: AudioState,
  ): { key: string; since?: number; origins: string[]; isInOrigins: boolean } {
    const { state: copied, coming, originState, origins = [] } = this.#copies.get(id) ?? {};
    const isComing = coming?.state === state;
    const since = copied === state ? 0 : isComing ? coming.since : undefined;
    // A part of a take would be taken for its beginning there.
    const whole = originState ? [...origins] : [];
    return { key: this.#keyFor(id), since, origins: whole, isInOrigins: originState === state };
  }

  /** Has copies of an earlier page go once the document that holds the same has its own, or is saved. */
  replace(keys: readonly string[], document: AudioDocument): void {
    for (const key of keys) {
      this.of(document).origins.add(key);
      claimCopy(key);
    }
  }

  /** Notes that a document came back from elsewhere as a copy of an earlier page has it, or had it at that time. */
  standInFor({ key, savedAt }: EarlierCopy, { id }: AudioDocument): void {
    this.#recovered.set(key, { id, savedAt });
  }

  /** The open file that came back from a copy, unless that was written before then. */
  findRecovered(app: App, key: string, since = 0): AudioDocument | undefined {
    const { id, savedAt = 0 } = this.#recovered.get(key) ?? {};
    return savedAt >= since ? openAudioDocuments(app).find((document) => document.id === id) : undefined;
  }

  /** The copies of earlier pages that a document came back from. */
  earlierOf({ id }: AudioDocument): EarlierCopy[] {
    return [...this.#recovered].flatMap(([key, copy]) =>
      copy.id === id ? { key, savedAt: copy.savedAt } : [],
    );
  }

  #keyFor(id: string): string {
    return `${this.#tab}-${id}`;
  }
}
