import { clipEnd } from '../queries';
import type { Clip, SessionState } from '../records';

/** Two clips of a track, one of which begins within the other. */
export interface Overlap {
  readonly trackId: string;
  /** The clip that ends in it. */
  readonly out: string;
  readonly in: string;
  readonly start: number;
  readonly end: number;
}

/** Where a later clip begins within an earlier one and outlasts it. Muted clips do not count. */
export function findOverlaps({ clips }: Pick<SessionState, 'clips'>): Overlap[] {
  const byTrack = new Map<string, Clip[]>();
  for (const clip of clips) {
    if (clip.mute) continue;
    const list = byTrack.get(clip.trackId);
    if (list) list.push(clip);
    else byTrack.set(clip.trackId, [clip]);
  }
  return [...byTrack].flatMap(([trackId, list]) => {
    list.sort((a, b) => a.start - b.start || a.length - b.length);
    return list.flatMap((out, index) => {
      const overlaps: Overlap[] = [];
      const end = clipEnd(out);
      for (let i = index + 1; i < list.length && list[i].start < end; i++) {
        const { id, start } = list[i];
        if (clipEnd(list[i]) > end && start !== out.start) {
          overlaps.push({ trackId, out: out.id, in: id, start, end });
        }
      }
      return overlaps;
    });
  });
}

/** Whether one clip passes into the other, by what their edges say and then by the session's setting. */
export function crossfadeAllowed({ autoCrossfade }: SessionState, out: Clip, into: Clip): boolean {
  const edges = [out.fadeOut.xf, into.fadeIn.xf];
  return !edges.includes(false) && (edges.includes(true) || autoCrossfade);
}

export function activeCrossfades(state: SessionState): Overlap[] {
  const clips = new Map(state.clips.map((clip) => [clip.id, clip]));
  return findOverlaps(state).filter((overlap) =>
    crossfadeAllowed(state, clips.get(overlap.out)!, clips.get(overlap.in)!),
  );
}
