import type { App } from '../../core/app';
import type { CommandArguments } from '../../core/command';
import {
  bindToDocument,
  commandFactoryFor,
  type DocumentHandler,
  type DocumentHandlers,
} from '../../core/document-command';
import { pluralize } from '../../core/pluralize';
import { activeSession } from '../../core/session';
import type { SessionDocument } from '../../session/document';
import { clipsOnVisibleTracks, findClip, findTrack } from '../../session/queries';
import type { Clip, Track } from '../../session/records';
import type { MultitrackView } from '../view/multitrack-view';

/** Creates a command on the active session. Disabled without one. */
export const sessionCommand = commandFactoryFor(activeSession);

/** Binds the functions of a command to the active session, for commands that exist for all kinds of documents. */
export function bindToSession(handlers: DocumentHandlers<SessionDocument>) {
  return bindToDocument(activeSession, handlers);
}

/**
 * Wraps a function that deletes the selected clips. Deleting a group includes its clips on hidden tracks, so this shows
 * a notice with their number.
 */
export function notifyHiddenDeletions(
  run: DocumentHandler<SessionDocument>,
): DocumentHandler<SessionDocument> {
  return async (session, app, args) => {
    const { tracks } = session.state;
    const { clipSelection: clips } = session;
    const visible = new Set(clipsOnVisibleTracks({ tracks, clips }));
    await run(session, app, args);
    const remaining = new Set(session.state.clips);
    const hiddenDeletions = clips.filter((clip) => !visible.has(clip) && !remaining.has(clip)).length;
    if (hiddenDeletions === 0) return;
    app.notify(`Also deleted, on hidden tracks: ${pluralize(hiddenDeletions, 'clip')} of the same group.`);
  };
}

export function hasSelectedClips({ selectedClips }: SessionDocument): boolean {
  return selectedClips.size > 0;
}

export function hasTimeSelection({ hasSelection }: SessionDocument): boolean {
  return hasSelection;
}

/** Returns the track from the arguments. Default: the selected one, which may be the master. */
export function targetTrack(session: SessionDocument, args?: CommandArguments): Track | null {
  return findTrack(session.state, typeof args?.id === 'string' ? args.id : session.selectedTrack);
}

/** Returns the clip from the arguments. Default: the selected ones, in order of their start. */
export function targetClips(session: SessionDocument, args?: CommandArguments): readonly Clip[] {
  const named = findClip(session.state, args?.id as string | undefined);
  return named ? [named] : session.clipSelection;
}

/** Returns the selected track, if it can contain clips. */
export function selectedAudioTrack({ trackSelection }: SessionDocument): Track | null {
  return trackSelection?.type === 'audio' ? trackSelection : null;
}

/** Returns the view of the active session. Null before it was first displayed. */
export function sessionView({ currentView }: App): MultitrackView | null {
  return (currentView as MultitrackView | null | undefined) ?? null;
}
