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

/** A command on the session in front. Off while there is none. */
export const sessionCommand = commandFactoryFor(activeSession);

/** What a command that every kind of document has does in a session. */
export function bindToSession(handlers: DocumentHandlers<SessionDocument>) {
  return bindToDocument(activeSession, handlers);
}

/**
 * For what takes selected clips away. A group goes as a whole, with its clips on hidden tracks too: this tells of those,
 * or nobody would know.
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

/** The track that the caller names, else the selected one. It may be the master. */
export function targetTrack(session: SessionDocument, args?: CommandArguments): Track | null {
  return findTrack(session.state, typeof args?.id === 'string' ? args.id : session.selectedTrack);
}

/** The clip that the caller names, else the selected ones by their start. */
export function targetClips(session: SessionDocument, args?: CommandArguments): readonly Clip[] {
  const named = findClip(session.state, args?.id as string | undefined);
  return named ? [named] : session.clipSelection;
}

/** The selected track when it can hold clips. */
export function selectedAudioTrack({ trackSelection }: SessionDocument): Track | null {
  return trackSelection?.type === 'audio' ? trackSelection : null;
}

/** The session's editor, once it has been shown. */
export function sessionView({ currentView }: App): MultitrackView | null {
  return (currentView as MultitrackView | null | undefined) ?? null;
}
