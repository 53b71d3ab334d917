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
/** Rows with less height show no names. */
const minRowHeightForBand = 36;

/** The rectangle of a clip on the lanes, in layout pixels. Both ends may be outside of the view. */
export interface ClipRect {
  readonly clip: Clip;
  readonly row: Row;
  /** The parts that are drawn: the audible ones or, for a muted clip, those that no other clip covers. */
  readonly visible: ClipParts;
  readonly left: number;
  readonly right: number;
  /** The parts that no other clip covers, in frames, for names and handles. */
  readonly uncovered: readonly FrameSpan[];
  readonly boxTop: number;
  readonly boxHeight: number;
  /** The height of the band with its name. 0 if the row has too little height. */
  readonly bandHeight: number;
  /** The area of the waveform. */
  readonly waveTop: number;
  readonly waveHeight: number;
}

/** Returns the visible clips by row, and within a row by stacking order, the lowest first. */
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

/** The parts of clips that are drawn. Muted takes below an audible one would show through its waveform. */
function visibleParts(state: SessionState, trackId: string): ReadonlyMap<string, ClipParts> {
  const audible = clipRenderParts(state, trackId);
  const clips = clipsOnTrack(state, trackId);
  if (audible.size === clips.length) return audible;
  return partsCache.get(clips, [state.autoCrossfade], () => {
    // Computed like audible clips, muted ones would cause fades that don't exist in the mix.
    const uncovered = uncoveredOf(clips);
    return new Map(
      clips.map(({ id, fadeIn, fadeOut }) => [
        id,
        audible.get(id) ?? { parts: uncovered.get(id)!, fadeIn, fadeOut },
      ]),
    );
  });
}

/** Whether the parts cover the whole clip, as for most clips. */
export function isWhole(clip: Clip, parts: readonly FrameSpan[]): boolean {
  return parts.length === 1 && parts[0][0] === clip.start && parts[0][1] === clipEnd(clip);
}

export function clipColor(clip: Clip, track: Track): string {
  return clip.color ?? track.color ?? trackColors[0];
}
