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
 * A document whose clips play audio from a pool. It tells what audio there is, which of it is in use or not yet stored,
 * and when all of it sounds as it is meant to.
 */
export abstract class PooledDocument<Placement extends EditPlacement> extends TimelineDocument<
  SessionState,
  Placement
> {
  readonly pool = new MediaPool(() => {
    this.poolVersion++;
    this.emit('change', { kind: 'graph' });
  });
  /** Grows with every change of the pool. */
  poolVersion = 0;
  /** The queue of stretched and remixed clips, once there are any. */
  renders?: DerivedRenders;
  /** Finds the open files that clips play. Set by what makes the session follow their edits. */
  linkedFiles: () => readonly AudioDocument[] = () => [];
  /** How long a source would have to be for its clips to be as they were before a step that has led to these. */
  readonly #shortenings = new WeakMap<
    readonly Clip[],
    { readonly sourceId: string; readonly needed: number }
  >();
  readonly #fitter = new ClipFitter();
  #unsavedMedia = { poolVersion: -1, state: null as SessionState | null, found: false };

  /** Also when the audio of a stored session was edited since: its own copy is out of date then. */
  override get dirty(): boolean {
    return super.dirty || this.#hasUnsavedMedia();
  }

  /** Takes audio in for clips to play. A source with the same id is replaced. */
  addSource({
    id = newId('src'),
    ...source
  }: Partial<PoolSource> & Pick<PoolSource, 'name' | 'channels'>): string {
    const { sampleRate } = this;
    this.pool.set(id, { sampleRate, docId: null, path: null, offline: false, ...source, id });
    this.poolVersion++;
    return id;
  }

  /** The ids of all that its clips need: what they play, and what that was made from. */
  get usedSources(): ReadonlySet<string> {
    return usedSourceIds(this.state);
  }

  /** Includes edits of the files that clips play, and the rendering of stretched clips. */
  override get pendingWork(): readonly Promise<unknown>[] {
    const edits = this.linkedFiles().flatMap(({ pendingWork }) => pendingWork);
    return [...super.pendingWork, ...edits, ...(this.renders?.busy ? [this.renders.whenIdle()] : [])];
  }

  /**
   * Shortens the clips that play more of a source than there is since it has other audio. When that is undone, so is
   * this; where the session was edited in between, the clips grow back in a step of their own.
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

  /** In frames; 0 for a source that is missing or offline. */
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
