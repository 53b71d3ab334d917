import { memoize } from '../core/memoize';
import { fitClipsToSource, shortenFade } from './edits/trim';
import { clipEnd, trackClips } from './queries';
import type { Clip, SessionState } from './records';

const trimFields = ['sourceId', 'offset', 'length', 'fadeIn', 'fadeOut'] as const;

interface Fitted {
  readonly original: Clip;
  readonly shortened: Clip;
  /** All clips, as they lay when this one was still whole. */
  readonly allClips: readonly Clip[];
}

/**
 * Fits clips to sources that become shorter and longer again. What a clip has lost comes back, unless its edges were
 * edited in between, and as far as no other clip has come there.
 */
export class ClipFitter {
  readonly #fitted = new Map<string, Fitted>();
  /** How long sources were then, by their ids. */
  readonly #sourceLengths = new Map<string, number>();

  fit(state: SessionState, sourceId: string, sourceLength: number): SessionState {
    const fitted = fitClipsToSource(state, sourceId, sourceLength, (clip) => this.#restorable(clip, state));
    state.clips.forEach((clip, index) => {
      const shortened = fitted.clips[index];
      if (shortened !== clip)
        this.#fitted.set(clip.id, {
          original: clip,
          allClips: state.clips,
          ...this.#fittedOf(clip),
          shortened,
        });
    });
    this.#sourceLengths.set(sourceId, sourceLength);
    return fitted;
  }

  #fittedOf(clip: Clip): Fitted | undefined {
    const fitted = this.#fitted.get(clip.id);
    if (fitted && trimFields.every((edge) => clip[edge] === fitted.shortened[edge])) return fitted;
    // What was shortened ends with its source. Most clips do not, and there may be thousands.
    if (clip.offset + clip.length !== this.#sourceLengths.get(clip.sourceId)) return undefined;
    const source = [...this.#fitted.values()].find(({ shortened }) => isLastPiece(clip, shortened));
    return source && { ...source, original: originalOfPiece(clip, source) };
  }

  /** The whole clip, up to the first one that did not lie behind it before: it would hide that one, or play on after it. */
  #restorable(clip: Clip, state: SessionState): Clip {
    const fitted = this.#fittedOf(clip);
    if (!fitted) return clip;
    const { original, allClips } = fitted;
    const before = startsOf(trackClips({ clips: allClips }, original.trackId));
    const clipEndNow = clipEnd(clip);
    const end = clip.start + original.length;
    const obstacle = trackClips(state, clip.trackId).find(
      ({ id, start }) =>
        start >= clipEndNow && start < end && before.get(id) !== start - clip.start + original.start,
    );
    return obstacle ? { ...original, length: obstacle.start - clip.start } : original;
  }
}

/** Whether a clip is what a cut has left of the end of another one. All pieces share its effects. */
function isLastPiece(piece: Clip, clip: Clip): boolean {
  const { fx, sourceId, offset, length, fadeOut } = piece;
  const isFromThere =
    fx === clip.fx && sourceId === clip.sourceId && uncutOffset(piece) === uncutOffset(clip);
  const isSameEnd = offset + length === clip.offset + clip.length;
  return isFromThere && isSameEnd && fadeOut.length === shortenFade(clip.fadeOut, length).length;
}

/** Where a clip began in its source before it was cut. */
function uncutOffset({ offset, fadeIn }: Clip): number {
  return offset - (fadeIn.beyond ?? 0);
}

/** The piece as it would be if the clip had been whole when it was cut. */
function originalOfPiece({ offset, fadeIn }: Clip, { original, shortened }: Fitted): Clip {
  const by = offset - shortened.offset;
  return {
    ...original,
    start: original.start + by,
    offset: original.offset + by,
    length: original.length - by,
    fadeIn,
  };
}

/** Where clips begin, by their ids. */
const startsOf = memoize((clips: readonly Clip[]) => new Map(clips.map(({ id, start }) => [id, start])));
