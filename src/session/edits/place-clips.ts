import type { FrameRange } from '../../core/frame-range';
import { audioTracks, clipEnd, trackClips, visibleAudioTracks } from '../queries';
import { type Clip, createClip, type SessionState, type Track, type TrackChannels } from '../records';
import { addClips, restack, topLevel } from './clips';
import { addTrack } from './tracks';
import { nearestVisibleTrack } from './visibility';

/** A clip that comes into a session, where its track is still to be found. Its start counts from where it is put. */
export interface UnplacedClip extends Clip {
  /** Rows below the first one. */
  readonly trackOffset: number;
  /** How many channels its audio has, for a track that has to be made for it. Default: two. */
  readonly channels?: number;
}

export interface ClipPlacement {
  readonly at: number;
  /** The first row, counted in audio tracks in sight. Below zero: on new tracks. */
  readonly row: number;
  /** Goes down to where all clips lie over none. */
  readonly avoidsOverlap: boolean;
  /** Where tracks go that are missing. Default: below all that there are, buses too. */
  readonly aboveBuses?: boolean;
}

/** The row of a track or, while that is hidden, of the next one in sight. Below zero where it holds no clips. */
export function nearestVisibleRow(state: SessionState, trackId: string | null): number {
  return visibleAudioTracks(state).indexOf(nearestVisibleTrack(state, trackId));
}

/**
 * Puts clips on tracks that are shown, over all that lies there, and adds the tracks that are missing. In a 5.1 session,
 * audio of six channels goes on tracks of six.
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
  const levels = restack(unplaced, topLevel(before));
  const placed: Clip[] = [];
  /** What each track was taken for. */
  const offsets = new Map<string, number>();
  let state = before;
  for (const [i, { trackOffset, channels = 2, ...clip }] of unplaced.entries()) {
    const needed =
      state.master.channels === 6 && channels >= 6 ? 6 : (Math.min(2, channels) as TrackChannels);
    let track: Track | undefined = visibleAudioTracks(state)[top + trackOffset];
    // Audio of six channels may have gone there from a row above.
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

/** Where audio of six channels keeps all of them. */
function freeSurroundTrack(state: SessionState, span: FrameRange): Track | undefined {
  return visibleAudioTracks(state).find(({ id, channels }) => channels === 6 && isFree(state, id, span));
}

interface Block extends FrameRange {
  /** Rows below the first one. */
  readonly trackOffset: number;
}

/** By how many rows blocks have to go down to lie over no clip. */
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

/** Whether no clip of a track lies between two frames. */
function isFree(state: SessionState, trackId: string, { start, end }: FrameRange): boolean {
  return trackClips(state, trackId).every((clip) => clip.start >= end || clipEnd(clip) <= start);
}
