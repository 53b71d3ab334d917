import { clipEnd, clipStackOrder, trackClips } from '../../session/queries';
import { type Clip, type Track, trackColors } from '../../session/records';
import type { MultitrackView } from './multitrack-view';
import type { Row } from './rows';

const bandHeight = 16;
/** Lower rows have no room for names. */
const leastBandRow = 36;

/** Where a clip lies on the lanes, in layout pixels. Its ends may lie outside. */
export interface ClipRect {
  readonly clip: Clip;
  readonly row: Row;
  readonly left: number;
  readonly right: number;
  /** Where its name has room: all along it, but for where the clips beside it lie over it. */
  readonly nameStart: number;
  readonly nameEnd: number;
  readonly boxTop: number;
  readonly boxHeight: number;
  /** Of the band with its name; 0 in a low row. */
  readonly bandHeight: number;
  /** Where its sound is drawn. */
  readonly waveTop: number;
  readonly waveHeight: number;
}

/** The clips in sight, row by row, in each the lowest first. */
export function clipRects(view: MultitrackView, rows: readonly Row[] = view.rowsInSight()): ClipRect[] {
  const { viewState } = view.doc;
  const { start, end } = view.doc.view;
  const order = clipStackOrder(viewState);
  return rows.flatMap((row) => {
    const boxTop = row.top - view.scrollY + 1;
    const boxHeight = row.height - 2;
    const band = row.height >= leastBandRow ? bandHeight : 0;
    const onTrack = trackClips(viewState, row.track.id);
    const lies = (clip: Clip, above: Clip) => order.get(clip.id)! - order.get(above.id)!;
    const nameSpan = (clip: Clip, index: number) => {
      const before = onTrack[index - 1];
      const next = onTrack[index + 1];
      return {
        clip,
        nameStart: before && lies(before, clip) > 0 ? Math.max(clipEnd(before), clip.start) : clip.start,
        nameEnd: next && lies(next, clip) > 0 ? Math.min(next.start, clipEnd(clip)) : clipEnd(clip),
      };
    };
    return onTrack
      .map(nameSpan)
      .filter(({ clip }) => clip.start <= end && clipEnd(clip) >= start)
      .sort((a, b) => lies(a.clip, b.clip))
      .map(({ clip, nameStart, nameEnd }) => ({
        clip,
        row,
        left: view.xOf(clip.start),
        right: view.xOf(clipEnd(clip)),
        nameStart: view.xOf(nameStart),
        nameEnd: view.xOf(nameEnd),
        boxTop,
        boxHeight,
        bandHeight: band,
        waveTop: boxTop + band,
        waveHeight: boxHeight - band,
      }));
  });
}

export function clipColor(clip: Clip, track: Track): string {
  return clip.color ?? track.color ?? trackColors[0];
}
