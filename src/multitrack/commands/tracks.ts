import type { App } from '../../core/app';
import { type Command, type CommandArguments, UserError } from '../../core/command';
import { promptText } from '../../core/ui/dialog';
import { announce } from '../../core/ui/toast';
import type { SessionDocument } from '../../session/document';
import { wouldFeedBack } from '../../session/edits/routing';
import {
  addTrack,
  deleteEmptyTracks,
  deleteTracks,
  duplicateTrack,
  emptyTracks,
  moveTrackTo,
  type NewTrack,
  updateTrack,
} from '../../session/edits/tracks';
import { nearestVisibleTrack } from '../../session/edits/visibility';
import { allTracks } from '../../session/queries';
import { automationModes, type Track } from '../../session/records';
import { openColorMenu } from '../color-menu';
import { sessionCommand, sessionView, targetTrack } from './session-command';

/** Commands that add, delete, move, rename and route tracks. */
export const trackCommands: Command[] = [
  addCommand('mt.addMono', 'Add Mono Audio Track', { type: 'audio', channels: 1 }),
  addCommand('mt.addStereo', 'Add Stereo Audio Track', { type: 'audio', channels: 2 }),
  addCommand('mt.addMonoBus', 'Add Mono Bus Track', { type: 'bus', channels: 1 }),
  addCommand('mt.addBus', 'Add Stereo Bus Track', { type: 'bus', channels: 2 }),
  addCommand('mt.add51', 'Add 5.1 Audio Track', { type: 'audio', channels: 6 }),
  addCommand('mt.add51Bus', 'Add 5.1 Bus Track', { type: 'bus', channels: 6 }),
  sessionCommand({
    id: 'mt.addTracks',
    label: 'Add Tracks...',
    once: true,
    async run(session) {
      const { askNewTracks } = await import('../dialogs/add-tracks');
      const newTracks = await askNewTracks();
      if (!newTracks) return;
      let { state } = session;
      let afterId = session.selectedTrack;
      for (let i = 0; i < newTracks.count; i++) {
        const added = addTrack(state, { ...newTracks.track, afterId });
        state = added.state;
        afterId = added.track.id;
      }
      session.apply(newTracks.count > 1 ? 'Add Tracks' : 'Add Track', state);
    },
  }),
  sessionCommand({
    id: 'mt.duplicateTrack',
    label: 'Duplicate Selected Track',
    enabled: (session) => selectedTrackIndex(session) >= 0,
    run: (session) => session.apply('Duplicate Track', duplicateTrack(session.state, session.selectedTrack!)),
  }),
  sessionCommand({
    id: 'mt.deleteTrack',
    label: 'Delete Selected Track',
    enabled: (session, _, args) => (targetTrack(session, args)?.type ?? 'master') !== 'master',
    run(session, _, args) {
      const { id, name } = targetTrack(session, args)!;
      const row = session.state.tracks.findIndex((track) => track.id === id);
      const state = deleteTracks(session.state, [id]);
      const next = state.tracks[row] ?? state.tracks.at(-1);
      session.apply('Delete Track', state, { track: next && nearestVisibleTrack(state, next.id).id });
      announce(`${name} deleted`);
    },
  }),
  sessionCommand({
    id: 'mt.deleteEmpty',
    label: 'Delete Empty Tracks',
    enabled: (session, app) => emptyTracks(session.state, recordedTracks(session, app)).length > 0,
    run: (session, app) =>
      session.apply('Delete Empty Tracks', deleteEmptyTracks(session.state, recordedTracks(session, app))),
  }),
  moveCommand('mt.moveTrackUp', 'Move Track Up', -1),
  moveCommand('mt.moveTrackDown', 'Move Track Down', 1),
  sessionCommand({
    id: 'mt.trackColor',
    label: 'Track Color...',
    enabled: hasTarget,
    run(session, app, args) {
      const track = targetTrack(session, args)!;
      const setColor = (color: string) => session.changeTrack('Track Color', track.id, { color });
      if (typeof args?.color === 'string') setColor(args.color);
      else openColorMenu(app, track.color, (color) => setColor(color!));
    },
  }),
  sessionCommand({
    id: 'mt.renameTrack',
    label: 'Rename Track...',
    enabled: hasTarget,
    async run(session, _, args) {
      const { id, name: value } = targetTrack(session, args)!;
      const nameArgument = args?.name as string | undefined;
      const name = nameArgument ?? (await promptText({ title: 'Rename Track', label: 'Track name:', value }));
      if (name?.trim()) session.changeTrack('Rename Track', id, { name: name.trim() });
    },
  }),
  sessionCommand({
    id: 'mt.setTrackInput',
    label: 'Track Input',
    enabled: hasTrackId,
    run: (session, _, args) =>
      session.changeTrack('Track Input', String(args?.id), { input: String(args?.input) }),
  }),
  sessionCommand({
    id: 'mt.setTrackOutput',
    label: 'Track Output',
    enabled: hasTrackId,
    run(session, _, args) {
      const [id, output] = [String(args?.id), String(args?.output)];
      if (output !== 'master' && wouldFeedBack(session.state, id, output)) {
        throw new UserError('That routing would feed the bus back into itself.');
      }
      session.changeTrack('Track Output', id, { output });
    },
  }),
  sessionCommand({
    id: 'mt.trackEffects',
    label: 'Track Effects...',
    once: true,
    enabled: hasTarget,
    async run(session, app, args) {
      const track = targetTrack(session, args)!;
      const { showTrackEffects } = await import('../dialogs/track-effects');
      await showTrackEffects(app, session, track, args?.adds === true);
    },
  }),
  sessionCommand({
    id: 'mt.toggleAutomationLane',
    label: 'Show Automation Lane',
    enabled: hasTarget,
    checked: (session, _, args) => targetTrack(session, args)?.showAutomation,
    run(session, _, args) {
      const { id, showAutomation } = targetTrack(session, args)!;
      session.amendView((state) => updateTrack(state, id, { showAutomation: !showAutomation }));
    },
  }),
  sessionCommand({
    id: 'mt.setAutomationMode',
    label: 'Automation Mode',
    enabled: hasTrackId,
    run(session, _, args) {
      const mode = automationModes.find(({ id }) => id === args?.mode);
      if (!mode) return;
      session.changeTrack(`Automation ${mode.label}`, String(args?.id), { mode: mode.id });
    },
  }),
  sessionCommand({
    id: 'mt.setAutomationParam',
    label: 'Automation Parameter',
    enabled: hasTrackId,
    run(session, _, args) {
      const autoParam = args?.param === 'pan' ? 'pan' : 'volume';
      session.amendView((state) => updateTrack(state, String(args?.id), { autoParam, showAutomation: true }));
    },
  }),
  sessionCommand({
    id: 'mt.sessionProperties',
    label: 'Session Properties...',
    once: true,
    async run(session, app) {
      const { editSessionProperties } = await import('../dialogs/session-properties');
      await editSessionProperties(app, session);
    },
  }),
  selectCommand('mt.selectNextTrack', 'Select Next Track', 1),
  selectCommand('mt.selectPreviousTrack', 'Select Previous Track', -1),
];

function recordedTracks(session: SessionDocument, { multitrack }: App): readonly string[] | undefined {
  return multitrack?.recordedTracks(session);
}

/** Whether the arguments contain a track id. These commands are run only by the controls of a track. */
function hasTrackId(_session: SessionDocument, _app: App, args?: CommandArguments) {
  return args?.id;
}

function hasTarget(session: SessionDocument, _: App, args?: CommandArguments) {
  return targetTrack(session, args);
}

/** Returns the index of the selected track. -1: the master, or none. */
function selectedTrackIndex({ state, selectedTrack }: SessionDocument): number {
  return state.tracks.findIndex(({ id }) => id === selectedTrack);
}

function addCommand(id: string, label: string, track: NewTrack): Command {
  return sessionCommand({
    id,
    label,
    run(session, app) {
      const added = addTrack(session.state, { ...track, afterId: session.selectedTrack });
      const step = track.type === 'bus' ? 'Add Bus Track' : 'Add Track';
      session.apply(step, added.state, { track: added.track.id });
      showTrack(app, session, added.track);
      announce(`${added.track.name} added`);
    },
  });
}

/** Selects a track and scrolls to it. */
export function showTrack(app: App, session: SessionDocument, { id }: Track): void {
  session.selectTrack(id);
  sessionView(app)?.revealTrack(id);
}

function moveCommand(id: string, label: string, step: 1 | -1): Command {
  /** Returns the index of the next visible track, since a move past a hidden one would be invisible. */
  const nextIndex = (session: SessionDocument) => {
    const { tracks } = session.state;
    let index = selectedTrackIndex(session);
    if (index < 0) return -1;
    do index += step;
    while (tracks[index]?.hidden);
    return tracks[index] ? index : -1;
  };
  return sessionCommand({
    id,
    label,
    enabled: (session) => nextIndex(session) >= 0,
    run: (session) =>
      session.apply('Move Track', moveTrackTo(session.state, session.selectedTrack!, nextIndex(session))),
  });
}

/** Selects the next or previous visible track. Doesn't wrap around. */
function selectCommand(id: string, label: string, step: 1 | -1): Command {
  return sessionCommand({
    id,
    label,
    autoRepeats: true,
    run(session, app) {
      const visible = allTracks(session.state).filter(({ hidden }) => !hidden);
      const current = visible.findIndex((track) => track.id === session.selectedTrack);
      const next = current < 0 ? visible[0] : (visible[current + step] ?? visible[current]);
      if (!next) return;
      showTrack(app, session, next);
      announce(`Track ${next.name}`);
    },
  });
}
