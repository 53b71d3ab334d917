import { clipEnd, clipStackOrder, trackClips } from '../../session/queries';
import { type Clip, type SessionState, type Track, trackColors } from '../../session/records';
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
  readonly boxTop: number;
  readonly boxHeight: number;
  /** Of the band with its name; 0 in a low row. */
  readonly bandHeight: number;
  /** Where its sound is drawn. */
  readonly waveTop: number;
  readonly waveHeight: number;
}

/** The clips in sight, the lowest first. */
export function clipRects(view: MultitrackView, state: SessionState = view.doc.viewState): ClipRect[] {
  const { start, end } = view.doc.view;
  const order = clipStackOrder(state);
  const rects = view.rowsInSight().flatMap((row) => {
    const boxTop = row.top - view.scrollY + 1;
    const boxHeight = row.height - 2;
    const band = row.height >= leastBandRow ? bandHeight : 0;
    const clips = trackClips(state, row.track.id).filter(
      (clip) => clip.start <= end && clipEnd(clip) >= start,
    );
    return clips.map((clip) => ({
      clip,
      row,
      left: view.xOf(clip.start),
      right: view.xOf(clipEnd(clip)),
      boxTop,
      boxHeight,
      bandHeight: band,
      waveTop: boxTop + band,
      waveHeight: boxHeight - band,
    }));
  });
  return rects.sort((a, b) => order.get(a.clip.id)! - order.get(b.clip.id)!);
}

export function clipColor(clip: Clip, track: Track): string {
  return clip.color ?? track.color ?? trackColors[0];
}
