import { newId } from '../../core/documents/new-id';
import { insertOptions } from '../insert-options';
import { createTrack, type SessionState, type Track, type TrackChannels, trackColors } from '../records';
import { withChanges } from './with-changes';

/** Changes a track or the master. */
export function updateTrack(
  state: SessionState,
  id: string,
  change: Partial<Track> | ((track: Track) => Partial<Track>),
): SessionState {
  const changes = (track: Track) => (typeof change === 'function' ? change(track) : change);
  return updateTracks(state, (track) => (track.id === id ? changes(track) : {}));
}

/** Changes all tracks and the master. */
export function updateTracks(state: SessionState, change: (track: Track) => Partial<Track>): SessionState {
  const update = (track: Track) => withChanges(track, change(track));
  return withChanges(state, { tracks: state.tracks.map(update), master: update(state.master) });
}

/** Inserts a track at an index. Default: the last one. */
export function insertTrack(state: SessionState, track: Track, row = state.tracks.length): SessionState {
  return { ...state, tracks: state.tracks.toSpliced(Math.max(0, row), 0, track) };
}

export interface NewTrack {
  type?: 'audio' | 'bus';
  channels?: TrackChannels;
  /** Default: the next free name. */
  name?: string;
  /** The track above the new one. Default: the last one. */
  afterId?: string | null;
  /** The id of a bus. Default: the master. */
  output?: string | null;
  /** A track, or some fields of one, to copy levels, automation, effects and routing from. */
  template?: Partial<Track> | null;
}

/** Adds a track with the next free name and colour. */
export function addTrack(
  state: SessionState,
  { type = 'audio', channels = 2, name, afterId, template, output = template?.output }: NewTrack = {},
): { track: Track; state: SessionState } {
  const track = createTrack({
    ...template,
    id: undefined,
    arm: false,
    monitor: false,
    hidden: false,
    type,
    channels,
    name: name ?? (type === 'bus' ? nextBusName(state) : nextTrackName(state)),
    color: nextTrackColor(state),
    output,
  });
  const after = state.tracks.findIndex(({ id }) => id === afterId);
  return { track, state: insertTrack(state, track, after < 0 ? undefined : after + 1) };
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

/** The next colour of the palette or, with the option `randomColor`, any but that of the last track. */
export function nextTrackColor({ tracks }: SessionState): string {
  if (!insertOptions.randomColor) return trackColors[tracks.length % trackColors.length];
  const others = trackColors.filter((color) => color !== tracks.at(-1)?.color);
  return others[Math.floor(insertOptions.random() * others.length)];
}

/** Duplicates a track with all its clips, right below it. */
export function duplicateTrack(state: SessionState, id: string): SessionState {
  const row = state.tracks.findIndex((track) => track.id === id);
  if (row < 0) return state;
  const original = state.tracks[row];
  const copy = createTrack({ ...original, id: undefined, name: `${original.name} Copy` });
  const clips = state.clips
    .filter(({ trackId }) => trackId === id)
    .map((clip) => ({ ...clip, id: newId('c'), trackId: copy.id, groupId: null }));
  return withChanges(insertTrack(state, copy, row + 1), { clips: [...state.clips, ...clips] });
}

/**
 * Removes tracks with their clips. Tracks that were routed to one of them go to the master, and sends to it lose their
 * target.
 */
export function deleteTracks(state: SessionState, ids: Iterable<string>): SessionState {
  const deleted = new Set(ids);
  const remains = ({ id }: Track) => !deleted.has(id);
  if (state.tracks.every(remains)) return state;
  const reroute = (track: Track) =>
    withChanges(track, {
      output: track.output && deleted.has(track.output) ? 'master' : track.output,
      sends: track.sends.map((send) =>
        send.target && deleted.has(send.target) ? { ...send, target: null } : send,
      ),
    });
  return withChanges(state, {
    tracks: state.tracks.filter(remains).map(reroute),
    clips: state.clips.filter(({ trackId }) => !deleted.has(trackId)),
  });
}

/** The audio tracks without clips, except those that are being recorded. */
export function emptyTracks({ tracks, clips }: SessionState, recorded: readonly string[] = []): Track[] {
  const used = new Set([...clips.map(({ trackId }) => trackId), ...recorded]);
  return tracks.filter(({ id, type }) => type === 'audio' && !used.has(id));
}

export function deleteEmptyTracks(state: SessionState, recorded?: readonly string[]): SessionState {
  return deleteTracks(
    state,
    emptyTracks(state, recorded).map(({ id }) => id),
  );
}

/** Moves a track down, or up with negative `rows`. Does nothing beyond the ends. */
export function moveTrackBy(state: SessionState, id: string, rows: number): SessionState {
  const { tracks } = state;
  const from = tracks.findIndex((track) => track.id === id);
  const to = from + rows;
  if (from < 0 || to < 0 || to >= tracks.length) return state;
  return withChanges(state, { tracks: tracks.toSpliced(from, 1).toSpliced(to, 0, tracks[from]) });
}

/** Moves a track to an index, limited to the existing ones. */
export function moveTrackTo(state: SessionState, id: string, row: number): SessionState {
  const from = state.tracks.findIndex((track) => track.id === id);
  const to = Math.min(state.tracks.length - 1, Math.max(0, row));
  return moveTrackBy(state, id, to - from);
}
