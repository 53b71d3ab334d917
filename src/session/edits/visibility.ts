import { clipsInRange } from '../queries';
import type { SessionState, Track, VisibilityPresets } from '../records';
import { withChanges } from './with-changes';

/** Shows the tracks for which `isVisible` is true, and hides all others. */
export function setHiddenTracks(state: SessionState, isVisible: (track: Track) => boolean): SessionState {
  const tracks = state.tracks.map((track) => withChanges(track, { hidden: !isVisible(track) }));
  return withChanges(state, { tracks });
}

export function setTrackHidden(state: SessionState, trackId: string, hidden: boolean): SessionState {
  return setHiddenTracks(state, (track) => !(track.id === trackId ? hidden : track.hidden));
}

/** The track itself if it is visible, else the next visible one or, at the end, the previous one. */
export function nearestVisibleTrack(state: SessionState, trackId: string | null): Track {
  const { tracks, master } = state;
  const row = tracks.findIndex(({ id }) => id === trackId);
  if (row < 0) return master;
  const isShown = ({ hidden }: Track) => !hidden;
  return tracks.slice(row).find(isShown) ?? tracks.slice(0, row).findLast(isShown) ?? master;
}

/** Hides the audio tracks that are not listed. Buses are always shown. */
export function showOnlyTracks(state: SessionState, trackIds: ReadonlySet<string>): SessionState {
  return setHiddenTracks(state, ({ id, type }) => type !== 'audio' || trackIds.has(id));
}

export function tracksWithClipsInRange(state: SessionState, start: number, end: number): Set<string> {
  return new Set(clipsInRange(state, start, end).map(({ trackId }) => trackId));
}

export function tracksWithClipsAt(state: SessionState, frame: number): Set<string> {
  return tracksWithClipsInRange(state, frame, frame + 1);
}

/** Presets are numbered from 1 to 9. */
export function hasVisibilityPreset({ visibilityPresets = {} }: SessionState, number: number): boolean {
  return Object.hasOwn(visibilityPresets, number);
}

/** Stores which tracks are hidden now. */
export function saveVisibilityPreset(state: SessionState, number: number): SessionState {
  const hidden = state.tracks.filter((track) => track.hidden).map(({ id }) => id);
  return { ...state, visibilityPresets: { ...state.visibilityPresets, [number]: { hidden } } };
}

export function loadVisibilityPreset(state: SessionState, number: number): SessionState {
  if (!hasVisibilityPreset(state, number)) return state;
  const hidden = new Set(state.visibilityPresets![number].hidden);
  return setHiddenTracks(state, ({ id }) => !hidden.has(id));
}

/** Reads stored presets, without tracks that don't exist. */
export function normalizeVisibilityPresets(
  stored: unknown,
  trackIds: ReadonlySet<string>,
): VisibilityPresets {
  const presets: Record<string, { hidden: string[] }> = {};
  if (typeof stored !== 'object' || stored === null) return presets;
  for (let number = 1; number <= 9; number++) {
    const hidden = (stored as Record<number, { hidden?: unknown } | null>)[number]?.hidden;
    if (Array.isArray(hidden)) presets[number] = { hidden: hidden.filter((id) => trackIds.has(id)) };
  }
  return presets;
}
