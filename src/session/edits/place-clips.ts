import type { FrameRange } from '../../core/frame-range';
import { audioTracks, clipEnd, trackClips, visibleAudioTracks } from '../queries';
import { type Clip, createClip, type SessionState, type Track, type TrackChannels } from '../records';
import { addClips, highestZ, restack } from './clips';
import { addTrack } from './tracks';
import { nearestVisibleTrack } from './visibility';

/** A clip to insert, which has no track yet. Its start is relative to the insertion point. */
export interface UnplacedClip extends Clip {
  /** Tracks below the first one. */
  readonly trackOffset: number;
  /** The number of channels of its audio, for a track that has to be added. Default: 2. */
  readonly channels?: number;
}

export interface ClipPlacement {
  readonly at: number;
  /** The index of the first track among the visible audio tracks. Negative: adds new tracks. */
  readonly row: number;
  /** Moves the clips down to tracks on which none overlaps another one. */
  readonly avoidsOverlap: boolean;
  /** Whether new tracks are added above the buses. Default: below all tracks. */
  readonly aboveBuses?: boolean;
}

/**
 * The index of a track among the visible audio tracks. For a hidden one, that of the nearest visible track. Negative:
 * no audio track.
 */
export function nearestVisibleRow(state: SessionState, trackId: string | null): number {
  return visibleAudioTracks(state).indexOf(nearestVisibleTrack(state, trackId));
}

/**
 * Places clips on visible tracks, on top of others, and adds tracks if there are too few. In a 5.1 session, audio of
 * six channels goes on tracks of six.
 */
export function placeClips(
  before: SessionState,
  unplaced: readonly UnplacedClip[],
  { at, row, avoidsOverlap, aboveBuses }: ClipPlacement,
): { state: SessionState; clips: readonly Clip[] } {
  const blocks = unplaced.map(({ trackOffset, start, length }) => ({
    trackOffset,
    start: at + start,
    end: at + start + length,
  }));
  const first = row < 0 ? visibleAudioTracks(before).length : row;
  const top = avoidsOverlap ? first + freeTrackOffset(before, first, blocks) : first;
  const levels = restack(unplaced, highestZ(before));
  const placed: Clip[] = [];
  /** The `trackOffset` that each track is used for. */
  const offsets = new Map<string, number>();
  let state = before;
  for (const [i, { trackOffset, channels = 2, ...clip }] of unplaced.entries()) {
    const needed =
      state.master.channels === 6 && channels >= 6 ? 6 : (Math.min(2, channels) as TrackChannels);
    let track: Track | undefined = visibleAudioTracks(state)[top + trackOffset];
    // Audio of six channels from another row may have been placed there.
    const isTaken = track && (offsets.get(track.id) ?? trackOffset) !== trackOffset;
    if (isTaken) track = undefined;
    else if (track && needed === 6 && track.channels !== 6)
      track = freeSurroundTrack(addClips(state, placed), blocks[i]);
    while (!track || visibleAudioTracks(state).length <= top + trackOffset) {
      const afterId = aboveBuses ? audioTracks(state).at(-1)?.id : undefined;
      ({ state, track } = addTrack(state, { channels: needed, afterId }));
    }
    offsets.set(track.id, trackOffset);
    placed.push(
      createClip({
        ...clip,
        id: undefined,
        trackId: track.id,
        start: blocks[i].start,
        z: levels.get(clip.z)!,
      }),
    );
  }
  return { state: addClips(state, placed), clips: placed };
}

/** A visible track of six channels without clips in a range. */
function freeSurroundTrack(state: SessionState, span: FrameRange): Track | undefined {
  return visibleAudioTracks(state).find(({ id, channels }) => channels === 6 && isFree(state, id, span));
}

interface Block extends FrameRange {
  /** Tracks below the first one. */
  readonly trackOffset: number;
}

/** The number of tracks by which blocks have to move down to overlap no clip. */
function freeTrackOffset(state: SessionState, firstRow: number, blocks: readonly Block[]): number {
  const tracks = visibleAudioTracks(state);
  for (let down = 0; down < tracks.length; down++) {
    const fits = (block: Block) => {
      const track = tracks[firstRow + down + block.trackOffset];
      return !track || isFree(state, track.id, block);
    };
    if (blocks.every(fits)) return down;
  }
  return tracks.length;
}

/** Whether a track has no clip in a range. */
function isFree(state: SessionState, trackId: string, { start, end }: FrameRange): boolean {
  return trackClips(state, trackId).every((clip) => clip.start >= end || clipEnd(clip) <= start);
}
