/*
 * Defines the commands that render a session or a part of it, and the one that merges clips. Each
 * command first turns the current selection into a description of the part to render, and only
 * then awaits the lazily loaded bounce module and passes that description on. Bounces also pass a
 * track id, mixdowns add the returned document to the app, and exports leave the rest to the
 * module. All of them are built by renderCommand, so none can overlap with itself.
 */
import type { Command } from '../../core/command';
import type { SessionDocument } from '../../session/document';
import { clipsInRange } from '../../session/queries';
import type { Clip } from '../../session/records';
import type { SessionPart } from '../bounce';
import { hasClipsInTimeSelection } from './clips';
import { hasSelectedClips, hasTimeSelection, sessionCommand } from './session-command';

type Condition = (session: SessionDocument) => unknown;
type PartSelector = (session: SessionDocument) => SessionPart;

/** Commands read the selection before they load this module, since it may change meanwhile. */
const loadBounce = () => import('../bounce');

const hasLength: Condition = ({ length }) => length > 0;
const wholeSession: PartSelector = () => ({ includesTail: true });
/**
 * Leaves includesTail unset, unlike the other two selectors.
 */
const selectedTime: PartSelector = ({ selection: { start, end } }) => ({ start, end });
const selectedClips: PartSelector = ({ clipSelection }) => clipsOnly(clipSelection);

/** Commands that render a session or a part of it: to files, to new tracks, or to one clip. */
export const bounceCommands: Command[] = [
  renderCommand({
    id: 'mt.bounceTrack',
    label: 'Selected Track',
    // Without a track selection the expression yields null, which counts as disabled just like
    // false.
    enabled: ({ length, trackSelection }) => length > 0 && trackSelection && trackSelection.type !== 'master',
    async run(session, app) {
      // The assertion relies on the condition above having found a track selection.
      const { id: trackId, name } = session.trackSelection!;
      // The track id is used twice: here it limits what is rendered, and below it is the separate
      // track argument that every bounce passes.
      const part = { includesTail: true, trackId };
      return (await loadBounce()).bounce(app, session, `${name} Bounce`, part, trackId);
    },
  }),
  renderCommand({
    id: 'mt.bounceTime',
    label: 'Time Selection',
    enabled: hasTimeSelection,
    async run(session, app) {
      // Both values are read before the await, so choosing another range or track while the module
      // loads has no effect on this bounce.
      const [part, trackId] = [selectedTime(session), session.selectedTrack];
      return (await loadBounce()).bounce(app, session, 'Time Selection Bounce', part, trackId);
    },
  }),
  renderCommand({
    id: 'mt.bounceClipsInTime',
    label: 'Selected Clips in Time Selection',
    enabled: hasClipsInTimeSelection,
    async run(session, app) {
      const { start, end } = session.selection;
      // The selected clips take the place of the session's clips in this query, so unselected
      // clips in the range are left out.
      const clips = clipsInRange({ clips: session.clipSelection }, start, end);
      // The order matters: clipsOnly sets includesTail to true, and the later false overrides it,
      // so the part stops at the end of the time selection.
      const part = { ...clipsOnly(clips), start, end, includesTail: false };
      // The last clip decides the track. The assertion holds because the command needs at least
      // one selected clip in the time selection.
      return (await loadBounce()).bounce(app, session, 'Clip Bounce', part, clips.at(-1)!.trackId);
    },
  }),
  renderCommand({
    id: 'mt.bounceClips',
    label: 'Selected Clips Only',
    enabled: hasSelectedClips,
    async run(session, app) {
      const [part, { trackId }] = [selectedClips(session), session.clipSelection.at(-1)!];
      return (await loadBounce()).bounce(app, session, 'Clip Bounce', part, trackId);
    },
  }),
  mixdownCommand('mt.mixdownAll', 'Entire Session', hasLength, wholeSession),
  mixdownCommand('mt.mixdownTime', 'Time Selection', hasTimeSelection, selectedTime),
  mixdownCommand('mt.mixdownClips', 'Selected Clips Only', hasSelectedClips, selectedClips),
  exportCommand('export.mixdownSession', 'Entire Session...', hasLength, wholeSession),
  exportCommand('export.mixdownTime', 'Time Selection...', hasTimeSelection, selectedTime),
  exportCommand('export.mixdownClips', 'Selected Clips...', hasSelectedClips, selectedClips),
  renderCommand({
    id: 'clip.merge',
    label: 'Merge Clips',
    // Clips on tracks 1, 1 and 2 give a set of two ids and disable the command; merging needs a
    // single track.
    enabled: ({ clipSelection }) =>
      clipSelection.length > 1 && new Set(clipSelection.map(({ trackId }) => trackId)).size === 1,
    async run(session, app) {
      const clips = session.clipSelection;
      return (await loadBounce()).mergeClips(app, session, clips);
    },
  }),
];

/** Ignored while the same command is running: two bounces would be twice as loud. */
function renderCommand(command: Parameters<typeof sessionCommand>[0]): Command {
  // Written after the spread, so a command cannot turn it off.
  return sessionCommand({ ...command, once: true });
}

/** The part of a session with only these clips, from the first start to the end of the last tail. */
function clipsOnly(clips: readonly Clip[]): SessionPart {
  return { includesTail: true, clipIds: new Set(clips.map(({ id }) => id)) };
}

function mixdownCommand(id: string, label: string, enabled: Condition, part: PartSelector): Command {
  return renderCommand({
    id,
    label,
    enabled,
    async run(session, app) {
      const chosen = part(session);
      const document = await (await loadBounce()).mixdown(app, session, chosen);
      // Without a document there is nothing to open, and the command ends quietly.
      if (!document) return;
      // Cleared before the document is added, so the app receives it without a saved state.
      document.savedState = null;
      app.addDocument(document);
    },
  });
}

/** Saves the mixdown as a file without opening it. */
function exportCommand(id: string, label: string, enabled: Condition, part: PartSelector): Command {
  return renderCommand({
    id,
    label,
    // Exports also need the app's files; without them the command is disabled whatever is
    // selected.
    enabled: (session, { files }) => files && enabled(session),
    async run(session, app) {
      const chosen = part(session);
      await (await loadBounce()).exportMixdown(app, session, chosen);
    },
  });
}
