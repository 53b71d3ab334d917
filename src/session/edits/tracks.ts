import { insertOptions } from '../insert-options';
import { createTrack, type SessionState, type Track, type TrackChannels, trackColors } from '../records';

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

export interface NewTrack {
  type?: 'audio' | 'bus';
  channels?: TrackChannels;
  /** Default: the next free one. */
  name?: string;
  /** The track that it goes below. Default: the last one. */
  afterId?: string | null;
}

/** Adds a track with the next free name and colour. */
export function addTrack(
  state: SessionState,
  { type = 'audio', channels = 2, name, afterId }: NewTrack = {},
): { track: Track; state: SessionState } {
  const track = createTrack({
    type,
    channels,
    name: name ?? (type === 'bus' ? nextBusName(state) : nextTrackName(state)),
    color: nextTrackColor(state),
  });
  const after = state.tracks.findIndex(({ id }) => id === afterId);
  const index = after < 0 ? state.tracks.length : after + 1;
  return { track, state: { ...state, tracks: state.tracks.toSpliced(index, 0, track) } };
}

/** "Track 7" */
export function nextTrackName({ tracks, master }: SessionState, base = 'Track'): string {
  const names = new Set([...tracks, master].map(({ name }) => name));
  let number = 1;
  while (names.has(`${base} ${number}`)) number++;
  return `${base} ${number}`;
}

/** "Bus A" */
export function nextBusName(state: SessionState): string {
  const names = new Set(state.tracks.map(({ name }) => name));
  const letter = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'].find((one) => !names.has(`Bus ${one}`));
  return letter ? `Bus ${letter}` : nextTrackName(state, 'Bus');
}

/** The next of the palette or, with the option, any but the last track's. */
export function nextTrackColor({ tracks }: SessionState): string {
  if (!insertOptions.randomColor) return trackColors[tracks.length % trackColors.length];
  const others = trackColors.filter((color) => color !== tracks.at(-1)?.color);
  return others[Math.floor(insertOptions.random() * others.length)];
}
