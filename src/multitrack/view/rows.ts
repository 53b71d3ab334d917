import { allTracks } from '../../session/queries';
import type { SessionState, Track } from '../../session/records';

export const minRowHeight = 28;
const automationLaneHeight = 46;

/** A visible track on the lanes. Positions are layout pixels from the top of the first row. */
export interface Row {
  readonly track: Track;
  /** Its index among the visible rows. */
  readonly index: number;
  readonly top: number;
  /** The height of the lane with the clips. */
  readonly height: number;
  /** The position and height of the automation lane below the clips. The height is 0 while the lane is closed. */
  readonly autoTop: number;
  readonly autoHeight: number;
  readonly total: number;
}

/** Lays out the visible tracks, with the master last. `amp` is the vertical zoom. */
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
