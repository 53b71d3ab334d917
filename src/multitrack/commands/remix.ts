import { type Command, UserError } from '../../core/command';
import { announce } from '../../core/ui/toast';
import type { SessionDocument } from '../../session/document';
import type { Clip } from '../../session/records';
import { isRemixed } from '../../session/remix/settings';
import { clipRemixer } from '../../session-work/music/remixer';
import { remixBlocker, runRemix } from '../run-remix';
import { sessionCommand } from './session-command';

export const remixCommands: Command[] = [
  sessionCommand({
    id: 'clip.remixEnable',
    label: 'Enable Remix',
    once: true,
    enabled: remixTarget,
    checked: ({ clipSelection: [clip] }) => clip !== undefined && isRemixed(clip),
    async run(session, app) {
      const [clip] = session.clipSelection;
      if (clip && isRemixed(clip)) {
        clipRemixer(app, session).revert('Disable Remix', [clip.id]);
        announce('Remix off');
        return;
      }
      const blocker = remixBlocker(session, clip);
      if (blocker) throw new UserError(blocker);
      await runRemix(app, session, 'Enable Remix', clip.id, { target: clip.length });
    },
  }),
  sessionCommand({
    id: 'clip.remixProperties',
    label: 'Remix Properties...',
    once: true,
    enabled: remixTarget,
    run: async (session, app) =>
      (await import('../dialogs/remix')).openRemixProperties(app, session, remixTarget(session)!),
  }),
  sessionCommand({
    id: 'clip.remixSplit',
    label: 'Split Remixed Clip into Segments',
    enabled: (session) => selectedRemixes(session).length > 0,
    run(session, app) {
      const made = clipRemixer(app, session).split('Split Remix into Segments', selectedRemixes(session));
      if (made.length > 0) announce(`Remix split into ${made.length} clips`);
    },
  }),
  sessionCommand({
    id: 'clip.remixRevert',
    label: 'Revert Remix',
    enabled: (session) => selectedRemixes(session).length > 0,
    run(session, app) {
      if (clipRemixer(app, session).revert('Revert Remix', selectedRemixes(session))) {
        announce('Remix reverted');
      }
    },
  }),
];

/** The one selected clip, when it is remixed or could be. */
function remixTarget(session: SessionDocument): Clip | null {
  const { clipSelection } = session;
  const [clip] = clipSelection;
  if (clipSelection.length !== 1 || clip.locked) return null;
  return isRemixed(clip) || !remixBlocker(session, clip) ? clip : null;
}

/** Locked clips keep their length, and with it their remix. */
function selectedRemixes({ clipSelection }: SessionDocument): string[] {
  return clipSelection.filter((clip) => isRemixed(clip) && !clip.locked).map(({ id }) => id);
}
