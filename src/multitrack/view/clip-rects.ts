import type { FrameSpan } from '../../core/frame-spans';
import { memoize } from '../../core/memoize';
import { WeakMemo } from '../../core/weak-memo';
import { type ClipParts, clipRenderParts } from '../../session/graph/parts';
import { clipEnd, clipStackOrder, clipsOnTrack } from '../../session/queries';
import { type Clip, type SessionState, type Track, trackColors } from '../../session/records';
import type { MultitrackView } from './multitrack-view';
import type { Row } from './rows';
import { uncoveredParts } from './uncovered-parts';

const bandHeight = 16;
/** Lower rows have no room for names. */
const minRowHeightForBand = 36;

/** Where a clip lies on the lanes, in layout pixels. Its ends may lie outside. */
export interface ClipRect {
  readonly clip: Clip;
  readonly row: Row;
  /** What of it is drawn: where it is heard or, of a muted clip, where no other one lies over it. */
  readonly visible: ClipParts;
  readonly left: number;
  readonly right: number;
  /** Where no other clip lies over it, in frames. Names and handles have room there. */
  readonly uncovered: readonly FrameSpan[];
  readonly boxTop: number;
  readonly boxHeight: number;
  /** Of the band with its name; 0 in a low row. */
  readonly bandHeight: number;
  /** Where its sound is drawn. */
  readonly waveTop: number;
  readonly waveHeight: number;
}

/** The clips in sight, row by row, in each the lowest first. */
export function clipRects(view: MultitrackView, rows: readonly Row[] = view.visibleRows()): ClipRect[] {
  const { viewState } = view.doc;
  const { start, end } = view.doc.view;
  const order = clipStackOrder(viewState);
  return rows.flatMap((row) => {
    const boxTop = row.top - view.scrollY + 1;
    const boxHeight = row.height - 2;
    const band = row.height >= minRowHeightForBand ? bandHeight : 0;
    const parts = visibleParts(viewState, row.track.id);
    const clips = clipsOnTrack(viewState, row.track.id);
    const uncovered = uncoveredOf(clips);
    return clips
      .filter((clip) => clip.start <= end && clipEnd(clip) >= start)
      .sort((a, b) => order.get(a.id)! - order.get(b.id)!)
      .map((clip) => ({
        clip,
        row,
        visible: parts.get(clip.id)!,
        left: view.xOf(clip.start),
        right: view.xOf(clipEnd(clip)),
        uncovered: uncovered.get(clip.id)!,
        boxTop,
        boxHeight,
        bandHeight: band,
        waveTop: boxTop + band,
        waveHeight: boxHeight - band,
      }));
  });
}

const uncoveredOf = memoize((clips: readonly Clip[]) => uncoveredParts(clips, clipStackOrder({ clips })));

const partsCache = new WeakMemo<readonly Clip[], ReadonlyMap<string, ClipParts>>();

/** Muted takes lie below the one that is heard, and would show through its sound. */
function visibleParts(state: SessionState, trackId: string): ReadonlyMap<string, ClipParts> {
  const audible = clipRenderParts(state, trackId);
  const clips = clipsOnTrack(state, trackId);
  if (audible.size === clips.length) return audible;
  return partsCache.get(clips, [state.autoCrossfade], () => {
    // As if they were heard, they would fade into others where nobody hears them.
    const uncovered = uncoveredOf(clips);
    return new Map(
      clips.map(({ id, fadeIn, fadeOut }) => [
        id,
        audible.get(id) ?? { parts: uncovered.get(id)!, fadeIn, fadeOut },
      ]),
    );
  });
}

/** Whether the parts are all of a clip, as they are of most. */
export function isWhole(clip: Clip, parts: readonly FrameSpan[]): boolean {
  return parts.length === 1 && parts[0][0] === clip.start && parts[0][1] === clipEnd(clip);
}

export function clipColor(clip: Clip, track: Track): string {
  return clip.color ?? track.color ?? trackColors[0];
}
