import type { App } from '../../core/app';
import type { Command, CommandArguments } from '../../core/command';
import type { SessionDocument } from '../../session/document';
import {
  closeGap,
  gapAt,
  rippleDeleteClips,
  rippleDeleteTime,
  type TimeScope,
} from '../../session/edits/time';
import { selectionAfterDeletion } from '../../session/edits/trim';
import {
  hasSelectedClips,
  hasTimeSelection,
  notifyHiddenDeletions,
  selectedAudioTrack,
  sessionCommand,
} from './session-command';

/** Commands for ripple deletion, which moves later clips to close the gap. */
export const rippleCommands: Command[] = [
  sessionCommand({
    id: 'edit.rippleClips',
    label: 'Selected Clips',
    enabled: hasSelectedClips,
    run: notifyHiddenDeletions((session) =>
      session.apply('Ripple Delete', rippleDeleteClips(session.state, session.selectedClips)),
    ),
  }),
  timeCommand(
    'edit.rippleTimeClips',
    'Time Selection in Selected Clips',
    ({ selectedClips }) => ({ ids: selectedClips }),
    hasSelectedClips,
  ),
  timeCommand(
    'edit.rippleTimeTrack',
    'Time Selection in Selected Track',
    ({ selectedTrack }) => ({ trackIds: [selectedTrack!] }),
    selectedAudioTrack,
  ),
  timeCommand('edit.rippleTimeAll', 'Time Selection in All Tracks', () => ({})),
  sessionCommand({
    id: 'edit.rippleGap',
    label: 'Gap in Selected Track',
    enabled: ({ state, selectedTrack }, app, args) =>
      selectedTrack && gapAt(state, selectedTrack, targetFrame(app, args)),
    run: (session, app, args) =>
      session.apply(
        'Ripple Delete Gap',
        closeGap(session.state, session.selectedTrack!, targetFrame(app, args)),
      ),
  }),
];

/** Returns the frame from the arguments. Default: the playhead. */
function targetFrame({ playhead }: App, args?: CommandArguments): number {
  return Math.round(typeof args?.frame === 'number' ? args.frame : playhead);
}

function timeCommand(
  id: string,
  label: string,
  scope: (session: SessionDocument) => TimeScope,
  enabled: (session: SessionDocument) => unknown = () => true,
): Command {
  return sessionCommand({
    id,
    label,
    enabled: (session) => hasTimeSelection(session) && enabled(session),
    run(session, app) {
      const { selection, selectedClips } = session;
      const { start, end } = selection;
      const sourceLength = (id: string) => session.sourceLength(id);
      const state = rippleDeleteTime(session.state, start, end, { ...scope(session), sourceLength });
      const clips = selectionAfterDeletion(session.state, state, selectedClips);
      const deleted = session.apply('Ripple Delete', state, { selection: { start, end: start }, clips });
      if (!deleted) app.setStatus('Nothing to delete in the selected time');
    },
  });
}
