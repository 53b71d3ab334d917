import type { App } from '../../core/app';
import type { Command } from '../../core/command';
import { switchCommand } from '../../core/setting-switch';
import type { SessionDocument } from '../../session/document';
import { updateTrack } from '../../session/edits/tracks';
import {
  hasVisibilityPreset,
  loadVisibilityPreset,
  nearestVisibleTrack,
  saveVisibilityPreset,
  setHiddenTracks,
  setTrackHidden,
  showOnlyTracks,
  tracksWithClipsAt,
  tracksWithClipsInRange,
} from '../../session/edits/visibility';
import { findTrack } from '../../session/queries';
import type { SessionState } from '../../session/records';
import { hasTimeSelection, sessionCommand, targetTrack } from './session-command';

/**
 * Commands for the visibility of tracks. Hidden tracks still play. Visibility has no undo steps, and undo doesn't
 * change it.
 */
export const visibilityCommands: Command[] = [
  switchCommand('mt.visibilityMixer', 'Track Visibility Settings Apply to Mixer', 'visibilityInMixer'),
  sessionCommand({
    id: 'mt.toggleTrackVisibility',
    label: 'Show Track',
    enabled: (session, _, args) => targetTrack(session, args),
    checked: (session, _, args) => !targetTrack(session, args)?.hidden,
    run(session, _, args) {
      const { id, hidden } = targetTrack(session, args)!;
      const hide = typeof args?.hidden === 'boolean' ? args.hidden : !hidden;
      changeVisibility(session, (state) => setTrackHidden(state, id, hide));
    },
  }),
  sessionCommand({
    id: 'mt.hideTrack',
    label: 'Hide Selected Track',
    enabled: ({ trackSelection }) => trackSelection && trackSelection.type !== 'master',
    run: (session) =>
      changeVisibility(session, (state) => setTrackHidden(state, session.selectedTrack!, true)),
  }),
  sessionCommand({
    id: 'mt.showAll',
    label: 'Show All Tracks',
    enabled: ({ state }) => state.tracks.some(({ hidden }) => hidden),
    run: (session) => session.amendView((state) => setHiddenTracks(state, () => true)),
  }),
  sessionCommand({
    id: 'mt.minimizeTrack',
    label: 'Minimize Selected Track',
    enabled: ({ trackSelection }) => trackSelection,
    checked: ({ trackSelection }) => trackSelection?.minimized,
    run(session) {
      const { id, minimized } = session.trackSelection!;
      session.amendView((state) => updateTrack(state, id, { minimized: !minimized }));
    },
  }),
  sessionCommand({
    id: 'mt.showAudioOnly',
    label: 'Show Only Audio Tracks',
    run: (session) =>
      changeVisibility(session, (state) => setHiddenTracks(state, ({ type }) => type === 'audio')),
  }),
  sessionCommand({
    id: 'mt.showBusOnly',
    label: 'Show Only Bus Tracks',
    enabled: ({ state }) => state.tracks.some(({ type }) => type === 'bus'),
    run: (session) =>
      changeVisibility(session, (state) => setHiddenTracks(state, ({ type }) => type === 'bus')),
  }),
  filterCommand(
    'mt.showWithClips',
    'Show Only Tracks with Clips',
    ({ state }) => new Set(state.clips.map(({ trackId }) => trackId)),
  ),
  filterCommand(
    'mt.showWithClipsInSelection',
    'Show Only Tracks with Clips within Time Selection',
    ({ state, selection }) => tracksWithClipsInRange(state, selection.start, selection.end),
    hasTimeSelection,
  ),
  filterCommand(
    'mt.showWithClipsAtPlayhead',
    'Show Only Tracks with Clips at Playhead',
    ({ state }, { playhead }) => tracksWithClipsAt(state, Math.round(playhead)),
  ),
  ...[1, 2, 3, 4, 5, 6, 7, 8, 9].flatMap(presetCommands),
];

/** Changes the visibility of tracks. Deselects hidden tracks and clips, since edits there would be invisible. */
function changeVisibility(session: SessionDocument, change: (state: SessionState) => SessionState): void {
  session.amendView(change);
  const { state, clipSelection } = session;
  const isHidden = (id: string | null) => findTrack(state, id)?.hidden;
  const hiddenClips = clipSelection.filter(({ trackId }) => isHidden(trackId));
  const { selectedTrack } = session;
  if (hiddenClips.length > 0) {
    session.selectClips(
      hiddenClips.map(({ id }) => id),
      'toggle',
    );
  }
  if (isHidden(session.selectedKeys?.owner ?? null)) session.selectedKeys = null;
  session.selectTrack(nearestVisibleTrack(state, selectedTrack).id);
}

/** Creates a command that hides all audio tracks except those that `tracks` returns. */
function filterCommand(
  id: string,
  label: string,
  tracks: (session: SessionDocument, app: App) => ReadonlySet<string>,
  enabled?: (session: SessionDocument) => unknown,
): Command {
  return sessionCommand({
    id,
    label,
    enabled,
    run(session, app) {
      const visibleIds = tracks(session, app);
      changeVisibility(session, (state) => showOnlyTracks(state, visibleIds));
    },
  });
}

function presetCommands(number: number): Command[] {
  const label = `Preset ${number}`;
  return [
    sessionCommand({
      id: `mt.saveVisibility${number}`,
      label,
      checked: ({ state }) => hasVisibilityPreset(state, number),
      run(session, app) {
        const { visibilityPresets } = saveVisibilityPreset(session.state, number);
        session.amendView((state) => ({ ...state, visibilityPresets }));
        app.setStatus(`Track visibility saved to preset ${number}`);
      },
    }),
    sessionCommand({
      id: `mt.loadVisibility${number}`,
      label,
      enabled: ({ state }) => hasVisibilityPreset(state, number),
      run: (session) => changeVisibility(session, (state) => loadVisibilityPreset(state, number)),
    }),
  ];
}
