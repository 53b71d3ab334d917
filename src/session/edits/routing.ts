import { createTrackSend, type SessionState, sendCount, type TrackSend } from '../records';
import { updateTrack } from './tracks';
import { withChanges } from './with-changes';

/** Changes the send in a slot, counted from 0. Missing slots before it are filled with sends without a target. */
export function setTrackSend(
  state: SessionState,
  trackId: string,
  slot: number,
  changes: Partial<TrackSend>,
): SessionState {
  return updateTrack(state, trackId, ({ sends }) => {
    const count = Math.min(sendCount, Math.max(sends.length, slot + 1));
    const filled = Array.from({ length: count }, (_, index) => sends[index] ?? createTrackSend());
    return { sends: filled.map((send, index) => (index === slot ? withChanges(send, changes) : send)) };
  });
}

/** Whether routing a track to a target would make a feedback loop, directly or through other buses. */
export function wouldFeedBack(state: SessionState, trackId: string, targetId: string | null): boolean {
  const tracks = new Map(state.tracks.map((track) => [track.id, track]));
  const seen = new Set<string>();
  const pending = [targetId];
  while (pending.length > 0) {
    const id = pending.pop();
    if (!id || seen.has(id)) continue;
    if (id === trackId) return true;
    seen.add(id);
    const track = tracks.get(id);
    if (track) pending.push(track.output, ...track.sends.map(({ target }) => target));
  }
  return false;
}
