import { allTracks } from '../../session/queries';
import type { SessionState, Track } from '../../session/records';

export const minRowHeight = 28;
const automationLaneHeight = 46;

/** A visible track on the lanes. Positions are layout pixels from the top of the first row. */
export interface Row {
  readonly track: Track;
  /** Among the rows. */
  readonly index: number;
  readonly top: number;
  /** Of the lane with the clips. */
  readonly height: number;
  /** The automation lane below it, of no height while it is closed. */
  readonly autoTop: number;
  readonly autoHeight: number;
  readonly total: number;
}

/** The tracks that are shown, the master last, at a vertical zoom. */
export function layOutRows(state: SessionState, amp: number): Row[] {
  let top = 0;
  return allTracks(state)
    .filter(({ hidden }) => !hidden)
    .map((track, index) => {
      const scaled = Math.round(track.height * (amp || 1));
      const height = track.minimized ? minRowHeight : Math.max(minRowHeight, scaled);
      const autoHeight = track.showAutomation ? automationLaneHeight : 0;
      const row = {
        track,
        index,
        top,
        height,
        autoTop: top + height,
        autoHeight,
        total: height + autoHeight,
      };
      top += row.total;
      return row;
    });
}
