import type { App } from '../../core/app';
import type { Command } from '../../core/command';
import { activeSession } from '../../core/session';
import type { SessionDocument } from '../../session/document';
import {
  allTracks,
  clipsBeforeOrAfter,
  clipsOnVisibleTracks,
  clipsSpan,
  trackClips,
} from '../../session/queries';
import type { Clip } from '../../session/records';
import {
  bindToSession,
  hasSelectedClips,
  selectedAudioTrack,
  sessionCommand,
  sessionView,
} from './session-command';

const hasAnyClips = ({ state }: SessionDocument) => state.clips.length > 0;

/** Commands that select clips and time. */
export const sessionSelectionCommands: Command[] = [
  selectCommand(
    'edit.selectAllClipsTrack',
    'All Clips in Selected Track',
    ({ state, selectedTrack }) => trackClips(state, selectedTrack!),
    selectedAudioTrack,
  ),
  sessionCommand({
    id: 'edit.selectNextClip',
    label: 'Next Clip in Selected Track',
    autoRepeats: true,
    enabled: selectedAudioTrack,
    run(session, app) {
      const clips = trackClips(session.state, session.selectedTrack!);
      if (clips.length === 0) return;
      const current = clips.findIndex(({ id }) => session.selectedClips.has(id));
      const next = clips[(current + 1) % clips.length];
      session.selectClips([next.id]);
      sessionView(app)?.seek(next.start);
    },
  }),
  selectCommand(
    'edit.selectClipsToTrackEnd',
    'Clips to End of Selected Track',
    ({ state, selectedTrack }, { playhead }) => clipsBeforeOrAfter(state, playhead, 'end', selectedTrack!),
    selectedAudioTrack,
  ),
  selectCommand(
    'edit.selectClipsToStart',
    'Clips to Start of Session',
    ({ state }, { playhead }) => clipsBeforeOrAfter(state, playhead, 'start'),
    hasAnyClips,
  ),
  selectCommand(
    'edit.selectClipsToEnd',
    'Clips to End of Session',
    ({ state }, { playhead }) => clipsBeforeOrAfter(state, playhead, 'end'),
    hasAnyClips,
  ),
  ...(
    [
      ['dialogue', 'Dialogue'],
      ['music', 'Music'],
      ['sfx', 'Sound Effects'],
      ['ambience', 'Ambience'],
    ] as const
  ).map(([type, label]) => {
    const ofType = ({ state }: SessionDocument) =>
      state.clips.filter(({ soundAssistant }) => soundAssistant?.type === type);
    const id = `edit.selectClipsOfType${type[0].toUpperCase()}${type.slice(1)}`;
    return selectCommand(id, label, ofType, (session) => ofType(session).length > 0);
  }),
  {
    id: 'edit.selectAllTime',
    label: 'Select All Time',
    enabled: ({ active }) => active && active.length > 0,
    run(app) {
      const session = activeSession(app);
      if (session) session.setSelection(0, session.length, { tracks: idsOf(allTracks(session.state)) });
      else app.active!.setSelection(0, app.active!.length);
    },
  },
  sessionCommand({
    id: 'edit.selectTimeAroundClips',
    label: 'Select Time around Selected Clips',
    enabled: hasSelectedClips,
    run(session) {
      const clips = session.clipSelection;
      const tracks = [...new Set(clips.map(({ trackId }) => trackId))];
      session.setSelection(...clipsSpan(clips), { tracks });
    },
  }),
  {
    id: 'edit.clearTimeSelection',
    label: 'Clear Time Selection',
    enabled: ({ active }) => active?.hasSelection,
    run: ({ active }) => active!.setSelection(active!.cursor, active!.cursor),
  },
];

/** The session versions of the selection commands that all editors have. */
export const sessionSelection: Record<string, Partial<Command>> = {
  'edit.selectAll': bindToSession({
    run: (session) => session.selectClips(idsOf(clipsOnVisibleTracks(session.state))),
  }),
  'edit.deselect': bindToSession({
    run(session) {
      session.selectClips([]);
      session.setSelection(session.cursor, session.cursor);
    },
  }),
  'edit.selectView': bindToSession({
    run: (session) => session.setSelection(session.view.start, session.view.end),
  }),
};

function selectCommand(
  id: string,
  label: string,
  clips: (session: SessionDocument, app: App) => readonly Clip[],
  enabled: (session: SessionDocument) => unknown,
): Command {
  return sessionCommand({
    id,
    label,
    enabled,
    run(session, app) {
      const visible = new Set(clipsOnVisibleTracks(session.state));
      session.selectClips(idsOf(clips(session, app).filter((clip) => visible.has(clip))));
    },
  });
}

function idsOf(records: readonly { id: string }[]): string[] {
  return records.map(({ id }) => id);
}
