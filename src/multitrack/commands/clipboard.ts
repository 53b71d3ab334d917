/*
 * Supplies the session's own conditions and actions for the general edit commands. Cut and Delete
 * share applyDeletion, and Cut and Copy share copySelected. All of these ask
 * hasClipsInTimeSelection whether to take whole clips or only their parts in the time selection,
 * so what is copied always matches what is deleted. Paste accepts both clips and plain audio, and
 * leaves placing them to pasteIntoSession.
 */
import { isAudioClipboard } from '../../audio/clipboard';
import type { Command } from '../../core/command';
import { pluralize } from '../../core/pluralize';
import type { SessionDocument } from '../../session/document';
import { removeClips } from '../../session/edits/clips';
import { cutTimeFromClips } from '../../session/edits/time';
import { selectionAfterDeletion } from '../../session/edits/trim';
import type { SessionState } from '../../session/records';
import { copySessionClips, isSessionClipboard, pasteIntoSession } from '../../session-work/media/clipboard';
import { hasClipsInTimeSelection } from './clips';
import { deleteSelectedKeys } from './delete-keys';
import { revealSelectedTrack } from './insert';
import { bindToSession, hasSelectedClips, notifyHiddenDeletions } from './session-command';

/** The session versions of Cut, Copy, Paste and Delete. */
export const sessionClipboardCommands: Record<string, Partial<Command>> = {
  'edit.cut': bindToSession({
    enabled: hasSelectedClips,
    run: notifyHiddenDeletions((session, app) => {
      // The copy must come first, because the deletion changes both the clips and the selection
      // that it reads.
      app.clipboard = copySelected(session);
      return applyDeletion(session, 'Cut');
    }),
  }),
  'edit.copy': bindToSession({
    enabled: hasSelectedClips,
    run(session, app) {
      const copied = copySelected(session);
      app.clipboard = copied;
      app.setStatus(`Copied ${pluralize(copied.clips.length, 'clip')}`);
    },
  }),
  'edit.paste': bindToSession({
    enabled: (_, { clipboard }) => isSessionClipboard(clipboard) || isAudioClipboard(clipboard),
    async run(session, app) {
      // Kept in a constant, so the checks and the paste use the same content even if the app's
      // clipboard changes.
      const { clipboard } = app;
      if (isSessionClipboard(clipboard)) return pasteIntoSession(app, session, clipboard);
      if (!isAudioClipboard(clipboard)) return;
      await pasteIntoSession(app, session, clipboard);
      // Relies on the paste leaving the new clip selected; its track is then selected and
      // revealed.
      session.selectTrack(session.clipSelection[0].trackId);
      revealSelectedTrack(app, session);
    },
  }),
  'edit.delete': bindToSession({
    enabled: (session) => hasSelectedClips(session) || session.selectedKeys,
    run(session, app) {
      // Selected keys take precedence: once they are deleted, the clips stay.
      if (deleteSelectedKeys(session)) return;
      return deleteSelected(session, app);
    },
  }),
};

const deleteSelected = notifyHiddenDeletions((session) => {
  const clipsLabel = session.selectedClips.size > 1 ? 'Delete Clips' : 'Delete Clip';
  return applyDeletion(session, hasClipsInTimeSelection(session) ? 'Delete Time' : clipsLabel);
});

/** The time selection only applies if a selected clip is in it. Otherwise, it was made for another purpose. */
function copySelected(session: SessionDocument) {
  const { start, end } = session.selection;
  return copySessionClips(
    session,
    session.clipSelection,
    hasClipsInTimeSelection(session) ? [start, end] : undefined,
  );
}

/** Deletes the selected clips, or their parts in the time selection. The remaining parts stay selected. */
function applyDeletion(session: SessionDocument, label: string) {
  const state = withoutSelected(session);
  // Compares the states before and after, since a cut can split a clip. Removing 0.4 to 0.5 s from
  // a clip of one second leaves two pieces, and the old id alone could not stand for both.
  const clips = selectionAfterDeletion(session.state, state, session.selectedClips);
  return session.apply(label, state, { clips });
}

/**
 * Computes the new state without applying it. The ids keep unselected clips in the time range
 * untouched.
 */
function withoutSelected(session: SessionDocument): SessionState {
  const { state, selection, selectedClips } = session;
  return hasClipsInTimeSelection(session)
    ? cutTimeFromClips(state, selection.start, selection.end, {
        ids: selectedClips,
        sourceLength: (id) => session.sourceLength(id),
      })
    : removeClips(state, selectedClips);
}
