import { findPairs, findRuns, stackOf } from '../layers';
import { clipEnd, clipsOnTrack } from '../queries';
import type { Clip, SessionState } from '../records';

/** Two clips of a track, one of which begins within the other and outlasts it. */
export interface Overlap {
  readonly trackId: string;
  /** The id of the clip that ends in the overlap. */
  readonly out: string;
  readonly in: string;
  readonly start: number;
  readonly end: number;
}

/**
 * Finds where a later clip begins within an earlier one and outlasts it. Muted clips are ignored, and a split clip
 * counts as one.
 */
export function findOverlaps(state: Pick<SessionState, 'clips'>): Overlap[] {
  return tracksWithClips(state).flatMap((id) => overlapsOf(clipsOnTrack(state, id)));
}

/** The overlaps in which both clips are audible. */
export function activeCrossfades(state: SessionState): Overlap[] {
  return tracksWithClips(state).flatMap((id) => crossfadesOnTrack(state, id));
}

export function crossfadesOnTrack(state: SessionState, trackId: string): readonly Overlap[] {
  return stackOf(state, trackId).crossfades;
}

function tracksWithClips({ clips }: Pick<SessionState, 'clips'>): string[] {
  return [...new Set(clips.map(({ trackId }) => trackId))];
}

function overlapsOf(clips: readonly Clip[]): Overlap[] {
  const list = findRuns(clips).sort((a, b) => a.start - b.start || a.length - b.length);
  const overlaps: Overlap[] = [];
  let later = 0;
  for (const out of list) {
    const end = clipEnd(out);
    // Clips with the same start make no pair. There may be thousands.
    while (later < list.length && list[later].start <= out.start) later++;
    for (let i = later; i < list.length && list[i].start < end; i++) {
      if (clipEnd(list[i]) > end) overlaps.push(...findPairs(out, list[i]));
    }
  }
  return overlaps;
}
