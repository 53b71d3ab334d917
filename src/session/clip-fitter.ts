import { memoize } from '../core/memoize';
import { fitClipsToSource, shortenFade } from './edits/trim';
import { clipEnd, trackClips } from './queries';
import type { Clip, SessionState } from './records';

const trimFields = ['sourceId', 'offset', 'length', 'fadeIn', 'fadeOut'] as const;

interface Fitted {
  readonly original: Clip;
  readonly shortened: Clip;
  /** All clips before this one was shortened. */
  readonly allClips: readonly Clip[];
}

/**
 * Fits clips to sources that become shorter and longer again. Shortened clips are restored, unless their edges were
 * edited in between, and only up to clips that were added or moved after them.
 */
export class ClipFitter {
  readonly #fitted = new Map<string, Fitted>();
  /** The source lengths after the last fit, by id. */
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
    // A shortened clip ends with its source. This rules out most clips, of which there may be thousands.
    if (clip.offset + clip.length !== this.#sourceLengths.get(clip.sourceId)) return undefined;
    const source = [...this.#fitted.values()].find(({ shortened }) => isLastPiece(clip, shortened));
    return source && { ...source, original: originalOfPiece(clip, source) };
  }

  /**
   * The original clip, up to the first clip that was not at this distance after it before. Otherwise it would cover
   * that one, or continue after it.
   */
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

/** Whether a clip is the last piece of another one that was cut. All pieces share its effects. */
function isLastPiece(piece: Clip, clip: Clip): boolean {
  const { fx, sourceId, offset, length, fadeOut } = piece;
  const hasSameSource =
    fx === clip.fx && sourceId === clip.sourceId && uncutOffset(piece) === uncutOffset(clip);
  const hasSameEnd = offset + length === clip.offset + clip.length;
  return hasSameSource && hasSameEnd && fadeOut.length === shortenFade(clip.fadeOut, length).length;
}

/** The offset of a clip before it was cut. */
function uncutOffset({ offset, fadeIn }: Clip): number {
  return offset - (fadeIn.beyond ?? 0);
}

/** The piece that the cut would have made of the original clip. */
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

/** The starts of clips by id. */
const startsOf = memoize((clips: readonly Clip[]) => new Map(clips.map(({ id, start }) => [id, start])));
