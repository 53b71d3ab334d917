import type { SessionState, Track } from '../records';

/** Changes a track or the master. */
export function updateTrack(
  state: SessionState,
  id: string,
  change: Partial<Track> | ((track: Track) => Partial<Track>),
): SessionState {
  const patched = (track: Track) => ({
    ...track,
    ...(typeof change === 'function' ? change(track) : change),
  });
  if (id === state.master.id) return { ...state, master: patched(state.master) };
  const index = state.tracks.findIndex((track) => track.id === id);
  return index < 0 ? state : { ...state, tracks: state.tracks.with(index, patched(state.tracks[index])) };
}
