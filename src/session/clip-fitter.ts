import { memoize } from '../core/memoize';
import { fitClipsToSource, shortenFade } from './edits/trim';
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
  /** How long sources were then, by their ids. */
  readonly #lengths = new Map<string, number>();

  fit(state: SessionState, sourceId: string, sourceLength: number): SessionState {
    const fitted = fitClipsToSource(state, sourceId, sourceLength, (clip) => this.#withRoom(clip, state));
    state.clips.forEach((clip, index) => {
      const left = fitted.clips[index];
      if (left !== clip)
        this.#fitted.set(clip.id, { whole: clip, beside: state.clips, ...this.#fittedOf(clip), left });
    });
    this.#lengths.set(sourceId, sourceLength);
    return fitted;
  }

  #fittedOf(clip: Clip): Fitted | undefined {
    const fitted = this.#fitted.get(clip.id);
    if (fitted && edges.every((edge) => clip[edge] === fitted.left[edge])) return fitted;
    // What was shortened ends with its source. Most clips do not, and there may be thousands.
    if (clip.offset + clip.length !== this.#lengths.get(clip.sourceId)) return undefined;
    const cut = [...this.#fitted.values()].find(({ left }) => isLastPiece(clip, left));
    return cut && { ...cut, whole: lastPiece(clip, cut) };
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

/** Whether a clip is what a cut has left of the end of another one. All pieces share its effects. */
function isLastPiece(piece: Clip, clip: Clip): boolean {
  const { fx, sourceId, offset, length, fadeOut } = piece;
  const isFromThere =
    fx === clip.fx && sourceId === clip.sourceId && wholeOffset(piece) === wholeOffset(clip);
  const isSameEnd = offset + length === clip.offset + clip.length;
  return isFromThere && isSameEnd && fadeOut.length === shortenFade(clip.fadeOut, length).length;
}

/** Where a clip began in its source before it was cut. */
function wholeOffset({ offset, fadeIn }: Clip): number {
  return offset - (fadeIn.beyond ?? 0);
}

/** The piece as it would be if the clip had been whole when it was cut. */
function lastPiece({ offset, fadeIn }: Clip, { whole, left }: Fitted): Clip {
  const by = offset - left.offset;
  return { ...whole, start: whole.start + by, offset: whole.offset + by, length: whole.length - by, fadeIn };
}

/** Where clips begin, by their ids. */
const startsOf = memoize((clips: readonly Clip[]) => new Map(clips.map(({ id, start }) => [id, start])));
