import type { AudioDocument } from '../audio/audio-document';
import { newId } from '../core/documents/new-id';
import { type EditPlacement, TimelineDocument } from '../core/documents/timeline-document';
import { ClipFitter } from './clip-fitter';
import {
  type DerivedRenders,
  isUnsaved,
  MediaPool,
  type PoolSource,
  sourceLength,
  usedSourceIds,
} from './pool';
import type { Clip, SessionState } from './records';

/**
 * A document whose clips play audio from a pool. It tracks which sources are in use, unsaved or still being rendered.
 */
export abstract class PooledDocument<Placement extends EditPlacement> extends TimelineDocument<
  SessionState,
  Placement
> {
  readonly pool = new MediaPool(() => {
    this.poolVersion++;
    this.emit('change', { kind: 'graph' });
  });
  /** Incremented with every change of the pool. */
  poolVersion = 0;
  /** The render queue of stretched and remixed clips. Absent: it has had none yet. */
  renders?: DerivedRenders;
  /** Returns the open files that clips play. Set by `multitrack/sync-linked-files.ts`. */
  linkedFiles: () => readonly AudioDocument[] = () => [];
  /** For each list of clips that resulted from shortening: the source, and the length that it needs to undo that. */
  readonly #shortenings = new WeakMap<
    readonly Clip[],
    { readonly sourceId: string; readonly needed: number }
  >();
  readonly #fitter = new ClipFitter();
  #unsavedMedia = { poolVersion: -1, state: null as SessionState | null, found: false };

  /** Also true if the audio of a stored session was edited: the saved copy is outdated then. */
  override get dirty(): boolean {
    return super.dirty || this.#hasUnsavedMedia();
  }

  /** Leaves out pending work: renders can be repeated, and linked files have unsaved changes of their own. */
  override get hasUnsavedChanges(): boolean {
    return this.dirty;
  }

  /** Adds audio for clips to play, or replaces the source with the same id. Returns the id. */
  addSource({
    id = newId('src'),
    ...source
  }: Partial<PoolSource> & Pick<PoolSource, 'name' | 'channels'>): string {
    const { sampleRate } = this;
    this.pool.set(id, { sampleRate, docId: null, path: null, offline: false, ...source, id });
    this.poolVersion++;
    return id;
  }

  /** The ids of all sources that clips need, including the originals of stretched and remixed ones. */
  get usedSources(): ReadonlySet<string> {
    return usedSourceIds(this.state);
  }

  /** Includes edits of the files that clips play, and the rendering of stretched clips. */
  override get pendingWork(): readonly Promise<unknown>[] {
    const edits = this.linkedFiles().flatMap(({ pendingWork }) => pendingWork);
    return [...super.pendingWork, ...edits, ...(this.renders?.busy ? [this.renders.whenIdle()] : [])];
  }

  /**
   * Shortens the clips that extend beyond the end of a source after its audio was replaced. Undoes that as soon as the
   * source is long enough again. If the session was edited in between, the clips are restored in a new undo step.
   */
  fitClips(sourceId: string): void {
    const canUndoFit = () => {
      const { history, state } = this;
      const last = this.#shortenings.get(state.clips);
      const isLastStep = history.entries[history.index - 1]?.state.clips !== state.clips;
      return last && isLastStep && this.sourceLength(last.sourceId) >= last.needed;
    };
    while (canUndoFit() && this.history.undo());

    const { clips } = this.state;
    const fitted = this.#fitter.fit(this.state, sourceId, this.sourceLength(sourceId));
    const shortened = clips.filter(({ length }, index) => length > fitted.clips[index].length);
    this.apply('Fit Clips to Source', fitted);
    if (shortened.length === 0) return;
    const needed = Math.max(...shortened.map(({ offset, length }) => offset + length));
    this.#shortenings.set(this.state.clips, { sourceId, needed });
  }

  /** In frames. 0: the source is missing or offline. */
  sourceLength(id: string): number {
    return sourceLength(this.pool, id);
  }

  #hasUnsavedMedia(): boolean {
    const { poolVersion, state } = this;
    if (this.#unsavedMedia.poolVersion !== poolVersion || this.#unsavedMedia.state !== state) {
      const found = [...this.usedSources].some((id) => {
        const source = this.pool.get(id);
        return source !== undefined && isUnsaved(source);
      });
      this.#unsavedMedia = { poolVersion, state, found };
    }
    return this.#unsavedMedia.found;
  }
}
