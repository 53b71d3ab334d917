import { onceFor } from '../core/once-for';
import { fitClipsToSource } from './edits/trim';
import { clipEnd, trackClips } from './queries';
import type { Clip, SessionState } from './records';

const edges = ['sourceId', 'offset', 'length', 'fadeIn', 'fadeOut'] as const;

interface Fitted {
  readonly whole: Clip;
  readonly left: Clip;
  /** All clips, as they lay when this one was still whole. */
  readonly beside: readonly Clip[];
}

/**
 * Fits clips to sources that become shorter and longer again. What a clip has lost comes back, unless its edges were
 * edited in between, and as far as no other clip has come there.
 */
export class ClipFitter {
  readonly #fitted = new Map<string, Fitted>();

  fit(state: SessionState, sourceId: string, sourceLength: number): SessionState {
    const fitted = fitClipsToSource(state, sourceId, sourceLength, (clip) => this.#withRoom(clip, state));
    state.clips.forEach((clip, index) => {
      const left = fitted.clips[index];
      if (left !== clip)
        this.#fitted.set(clip.id, { whole: clip, beside: state.clips, ...this.#fittedOf(clip), left });
    });
    return fitted;
  }

  #fittedOf(clip: Clip): Fitted | undefined {
    const fitted = this.#fitted.get(clip.id);
    return fitted && edges.every((edge) => clip[edge] === fitted.left[edge]) ? fitted : undefined;
  }

  /** The whole clip, up to the first one that did not lie behind it before: it would hide that one, or play on after it. */
  #withRoom(clip: Clip, state: SessionState): Clip {
    const fitted = this.#fittedOf(clip);
    if (!fitted) return clip;
    const { whole, beside } = fitted;
    const before = startsOf(trackClips({ clips: beside }, whole.trackId));
    const left = clipEnd(clip);
    const end = clip.start + whole.length;
    const newcomer = trackClips(state, clip.trackId).find(
      ({ id, start }) => start >= left && start < end && before.get(id) !== start - clip.start + whole.start,
    );
    return newcomer ? { ...whole, length: newcomer.start - clip.start } : whole;
  }
}

/** Where clips begin, by their ids. */
const startsOf = onceFor((clips: readonly Clip[]) => new Map(clips.map(({ id, start }) => [id, start])));
