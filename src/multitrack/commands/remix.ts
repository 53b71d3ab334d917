/*
 * Defines the commands that turn the remix of a clip on or off, open its properties, split it into
 * segments and revert it. Enabling and properties need a single unlocked clip, while splitting and
 * reverting take all unlocked remixes in the selection. The helpers at the end decide which clips
 * qualify, and the remixer and dialogs are loaded only when a command runs.
 */
import { type Command, UserError } from '../../core/command';
import { announce } from '../../core/ui/toast';
import type { SessionDocument } from '../../session/document';
import type { Clip } from '../../session/records';
import { isRemixed, remixSpan } from '../../session/remix/settings';
import { sessionCommand } from './session-command';

/**
 * Later calls reuse the module that the first one loaded.
 */
const loadRemixer = async () => (await import('../../session-work/music/remixer')).clipRemixer;

export const remixCommands: Command[] = [
  sessionCommand({
    id: 'clip.remixEnable',
    label: 'Enable Remix',
    once: true,
    enabled: remixTarget,
    checked: ({ clipSelection: [clip] }) => clip !== undefined && isRemixed(clip),
    async run(session, app) {
      const [clip] = session.clipSelection;
      // The command is a toggle. A remixed clip is reverted here, and only other clips go on to
      // the checks below.
      if (clip && isRemixed(clip)) {
        const clipRemixer = await loadRemixer();
        clipRemixer(app, session).revert('Disable Remix', [clip.id]);
        announce('Remix off');
        return;
      }
      // Also covers a missing clip, so after the throw there is certainly one to remix.
      const blocker = remixBlocker(session, clip);
      if (blocker) throw new UserError(blocker);
      const { runRemix } = await import('../run-remix');
      // The target is the current length of the clip, so enabling the remix doesn't ask for a
      // different duration.
      await runRemix(app, session, 'Enable Remix', clip.id, { target: clip.length });
    },
  }),
  sessionCommand({
    id: 'clip.remixProperties',
    label: 'Remix Properties...',
    once: true,
    enabled: remixTarget,
    async run(session, app) {
      // Can't be null while the command is enabled, because the same function decides that.
      const clip = remixTarget(session)!;
      return (await import('../dialogs/remix')).openRemixProperties(app, session, clip);
    },
  }),
  sessionCommand({
    id: 'clip.remixSplit',
    label: 'Split Remixed Clip into Segments',
    enabled: (session) => selectedRemixes(session).length > 0,
    async run(session, app) {
      const clipRemixer = await loadRemixer();
      const made = clipRemixer(app, session).split('Split Remix into Segments', selectedRemixes(session));
      if (made.length > 0) announce(`Remix split into ${made.length} clips`);
    },
  }),
  sessionCommand({
    id: 'clip.remixRevert',
    label: 'Revert Remix',
    enabled: (session) => selectedRemixes(session).length > 0,
    async run(session, app) {
      const clipRemixer = await loadRemixer();
      if (clipRemixer(app, session).revert('Revert Remix', selectedRemixes(session))) {
        announce('Remix reverted');
      }
    },
  }),
];

/** The minimum length of the music from the start of a clip, in seconds. */
const minMusicSeconds = 2;

/** Returns the reason why a clip can't be remixed, or null. */
function remixBlocker(session: SessionDocument, clip: Clip | undefined): string | null {
  // The first reason that applies is returned. The missing clip has to come first, since the later
  // checks read its fields.
  if (!clip) return 'Select a clip to remix.';
  if (clip.locked) return 'This clip is locked in time.';
  const { sourceId, offset } = remixSpan(clip);
  const length = session.sourceLength(sourceId);
  if (length === 0) return 'This clip’s media is offline.';
  // Clips without this data pass. Only a type other than music blocks the remix.
  if (clip.soundAssistant && clip.soundAssistant.type !== 'music') return 'Remix works on music clips.';
  // Counts the music up to the end of the source, not of the clip. At 48,000 Hz the minimum is
  // 96,000 frames, so a source of 500,000 frames with an offset of 420,000 leaves 80,000 and is
  // too short.
  if (length - offset < minMusicSeconds * session.sampleRate) return 'This clip is too short to remix.';
  return null;
}

/** Returns the selected clip, if it is the only one and is remixed or can be. */
function remixTarget(session: SessionDocument): Clip | null {
  const { clipSelection } = session;
  const [clip] = clipSelection;
  // The count is tested first, because clip is undefined in an empty selection.
  if (clipSelection.length !== 1 || clip.locked) return null;
  // An existing remix skips the blocker check, so it can still be switched off when its media is
  // offline.
  return isRemixed(clip) || !remixBlocker(session, clip) ? clip : null;
}

/** Returns the selected remixes that aren't locked. Locked clips keep their length, and with it their remix. */
function selectedRemixes({ clipSelection }: SessionDocument): string[] {
  return clipSelection.filter((clip) => isRemixed(clip) && !clip.locked).map(({ id }) => id);
}
