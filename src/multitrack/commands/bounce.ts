import type { Command } from '../../core/command';
import type { SessionDocument } from '../../session/document';
import { clipsInRange } from '../../session/queries';
import type { Clip } from '../../session/records';
import type { SessionPart } from '../bounce';
import { clipsInTime } from './clips';
import { hasClips, hasTime, sessionCommand } from './session-command';

type Test = (session: SessionDocument) => unknown;
type PartOf = (session: SessionDocument) => SessionPart;

/** What is to be rendered is read before: it may be another one once the script is there. */
const load = () => import('../bounce');

const hasLength: Test = ({ length }) => length > 0;
const whole: PartOf = () => ({ includesTail: true });
const selectedTime: PartOf = ({ selection: { start, end } }) => ({ start, end });
const selectedClips: PartOf = ({ clipSelection }) => only(clipSelection);

/** Rendering a session or parts of it: into files, onto tracks of their own, or into one clip. */
export const bounceCommands: Command[] = [
  renderCommand({
    id: 'mt.bounceTrack',
    label: 'Selected Track',
    enabled: ({ length, trackSelection }) => length > 0 && trackSelection && trackSelection.type !== 'master',
    async run(session, app) {
      const { id: trackId, name } = session.trackSelection!;
      const part = { includesTail: true, trackId };
      return (await load()).bounce(app, session, `${name} Bounce`, part, trackId);
    },
  }),
  renderCommand({
    id: 'mt.bounceTime',
    label: 'Time Selection',
    enabled: hasTime,
    async run(session, app) {
      const [part, trackId] = [selectedTime(session), session.selectedTrack];
      return (await load()).bounce(app, session, 'Time Selection Bounce', part, trackId);
    },
  }),
  renderCommand({
    id: 'mt.bounceClipsInTime',
    label: 'Selected Clips in Time Selection',
    enabled: clipsInTime,
    async run(session, app) {
      const { start, end } = session.selection;
      const clips = clipsInRange({ clips: session.clipSelection }, start, end);
      const part = { ...only(clips), start, end, includesTail: false };
      return (await load()).bounce(app, session, 'Clip Bounce', part, clips.at(-1)!.trackId);
    },
  }),
  renderCommand({
    id: 'mt.bounceClips',
    label: 'Selected Clips Only',
    enabled: hasClips,
    async run(session, app) {
      const [part, { trackId }] = [selectedClips(session), session.clipSelection.at(-1)!];
      return (await load()).bounce(app, session, 'Clip Bounce', part, trackId);
    },
  }),
  mixdownCommand('mt.mixdownAll', 'Entire Session', hasLength, whole),
  mixdownCommand('mt.mixdownTime', 'Time Selection', hasTime, selectedTime),
  mixdownCommand('mt.mixdownClips', 'Selected Clips Only', hasClips, selectedClips),
  exportCommand('export.mixdownSession', 'Entire Session...', hasLength, whole),
  exportCommand('export.mixdownTime', 'Time Selection...', hasTime, selectedTime),
  exportCommand('export.mixdownClips', 'Selected Clips...', hasClips, selectedClips),
  renderCommand({
    id: 'clip.merge',
    label: 'Merge Clips',
    enabled: ({ clipSelection }) =>
      clipSelection.length > 1 && new Set(clipSelection.map(({ trackId }) => trackId)).size === 1,
    async run(session, app) {
      const clips = session.clipSelection;
      return (await load()).mergeClips(app, session, clips);
    },
  }),
];

/** Pressed again while it renders, it does not do the same once more: two bounces would sound twice as loud. */
function renderCommand(command: Parameters<typeof sessionCommand>[0]): Command {
  return sessionCommand({ ...command, once: true });
}

/** These clips alone, from the first start until the last one has rung out. */
function only(clips: readonly Clip[]): SessionPart {
  return { includesTail: true, clipIds: new Set(clips.map(({ id }) => id)) };
}

function mixdownCommand(id: string, label: string, enabled: Test, part: PartOf): Command {
  return renderCommand({
    id,
    label,
    enabled,
    async run(session, app) {
      const chosen = part(session);
      const document = await (await load()).mixdown(app, session, chosen);
      if (!document) return;
      document.savedState = null;
      app.addDocument(document);
    },
  });
}

/** The file goes to where the user wants it, and is not opened. */
function exportCommand(id: string, label: string, enabled: Test, part: PartOf): Command {
  return renderCommand({
    id,
    label,
    enabled: (session, { files }) => files && enabled(session),
    async run(session, app) {
      const chosen = part(session);
      await (await load()).exportMixdown(app, session, chosen);
    },
  });
}
