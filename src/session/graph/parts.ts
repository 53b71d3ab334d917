import type { FrameSpan } from '../../core/frame-spans';
import { Kept } from '../../core/kept';
import type { Ramp } from '../../engine/mix/graph';
import { cutFade } from '../edits/fades';
import { heardSpans, type Layer, rampsOver, stackOf } from '../layers';
import { clipsOnTrack } from '../queries';
import { type Clip, type ClipEdge, type ClipFade, fadeFields, type SessionState } from '../records';

/** What of a clip is heard, and how it fades there. */
export interface ClipParts {
  readonly parts: readonly FrameSpan[];
  readonly fadeIn: ClipFade;
  readonly fadeOut: ClipFade;
  /** How it fades for clips above it. */
  readonly ramps?: readonly Ramp[];
}

const known = new Kept<readonly Clip[], ReadonlyMap<string, ClipParts>>();

/**
 * Where the clips of a track are heard. Muted clips have no entry. What is drawn goes by the same, so that one sees what
 * one hears. Made once for each list of clips.
 */
export function clipRenderParts(state: SessionState, trackId: string): ReadonlyMap<string, ClipParts> {
  const clips = clipsOnTrack(state, trackId);
  return known.get(clips, [state.autoCrossfade], () => {
    const { layers } = stackOf(state, trackId);
    const audible = clips.filter(({ mute }) => !mute);
    return new Map(audible.map((clip) => [clip.id, partsOf(clip, layers.get(clip.id))]));
  });
}

function partsOf(clip: Clip, layer: Layer | undefined): ClipParts {
  if (!layer) return { parts: [], fadeIn: clip.fadeIn, fadeOut: clip.fadeOut };
  const fadeAt = (edge: ClipEdge): ClipFade => {
    const slope = layer.slopes[edge];
    if (!slope) return { length: 0, curve: clip[fadeFields[edge]].curve };
    const { from, to, curve } = slope;
    return cutFade({ length: to - from, curve }, -from, clip.length);
  };
  return { parts: heardSpans(layer), fadeIn: fadeAt('in'), fadeOut: fadeAt('out'), ramps: rampsOver(layer) };
}

/** One run through the source. */
export interface LoopPiece {
  readonly start: number;
  /** In the source. */
  readonly offset: number;
  readonly length: number;
}

/** More passes of a source than this are no loop that anyone hears as such. Its samples would fill the memory. */
const mostPasses = 100_000;

/** What of the source plays in a part of a clip: again and again when it loops, else only as far as it goes. */
export function loopPieces(
  clip: Pick<Clip, 'start' | 'offset' | 'loop'>,
  start: number,
  end: number,
  sourceLength: number,
  most = mostPasses,
): LoopPiece[] {
  const from = clip.offset + (start - clip.start);
  if (!clip.loop || sourceLength <= 0) {
    const length = Math.min(end - start, sourceLength - from);
    return length > 0 ? [{ start, offset: from, length }] : [];
  }
  const pieces: LoopPiece[] = [];
  for (let frame = start; frame < end && pieces.length < most; ) {
    const offset = (clip.offset + (frame - clip.start)) % sourceLength;
    const length = Math.min(end - frame, sourceLength - offset);
    pieces.push({ start: frame, offset, length });
    frame += length;
  }
  return pieces;
}
