import { AudioDocument } from '../../audio/audio-document';
import type { AudioClipboard } from '../../audio/clipboard';
import { resampleChannels } from '../../audio/resample';
import type { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { stripExtension } from '../../core/file-names';
import { createYielder } from '../../core/yielder';
import type { SessionDocument } from '../../session/document';
import { nearestVisibleRow, placeClips, type UnplacedClip } from '../../session/edits/place-clips';
import { fitClipsToSource, piecesWithin } from '../../session/edits/trim';
import { insertOptions } from '../../session/insert-options';
import { clipSourceIds, type Pool } from '../../session/pool';
import { audioTracks, findTrack } from '../../session/queries';
import { type Clip, createClip, type SessionState } from '../../session/records';
import { bringClips, unsaved } from './bring-clips';
import { resyncSession, sourceFromDocument } from './mirrors';

/** A clip as it was copied. Its start counts from where the copy begins. */
export interface CopiedClip extends Clip {
  /** Audio tracks below the topmost one that was copied from, but for those that were hidden. */
  readonly trackOffset: number;
}

/** Copied clips, with all the audio that they are made from. */
export interface SessionClipboard {
  readonly type: 'clips';
  /** The session that they come from. */
  readonly sessionId: string;
  readonly sampleRate: number;
  /** The topmost track that was copied from, and the one of them that was selected then. */
  readonly topTrack: string | undefined;
  readonly selectedTrack: string | undefined;
  readonly clips: readonly CopiedClip[];
  readonly pool: Pool;
}

export function isSessionClipboard(content: unknown): content is SessionClipboard {
  return (content as SessionClipboard | null)?.type === 'clips';
}

/** Copies clips or, with a range, what lies in it of them. Of those at one level, the later ones lie on top still. */
export function copySessionClips(
  session: SessionDocument,
  selected: readonly Clip[],
  range?: readonly [start: number, end: number],
): SessionClipboard {
  const { id: sessionId, state, sampleRate, pool } = session;
  const listed = new Set(selected);
  const clips = state.clips.filter((clip) => listed.has(clip));
  const lengthOf = (sourceId: string) => session.sourceLength(sourceId);
  const pieces = range ? piecesWithin(state, clips, range, lengthOf) : clips;
  const origin = range?.[0] ?? Math.min(...clips.map(({ start }) => start));
  const copiedFrom = new Set(clips.map(({ trackId }) => trackId));
  const tracks = audioTracks(state).filter(({ id, hidden }) => !hidden || copiedFrom.has(id));
  const rows = new Map(tracks.map(({ id }, row) => [id, row]));
  const rowOf = ({ trackId }: Clip) => rows.get(trackId) ?? 0;
  const top = Math.min(...clips.map(rowOf));
  // With the first one that is pasted its track is selected, and the next paste begins there.
  const copied = pieces.toSorted((a, b) => rowOf(a) - rowOf(b));
  const sources = new Set(copied.flatMap(clipSourceIds));
  return {
    type: 'clips',
    sessionId,
    sampleRate,
    topTrack: tracks[top]?.id,
    selectedTrack: [...copiedFrom].find((id) => id === session.selectedTrack),
    clips: copied.map((clip) => ({
      ...clip,
      start: clip.start - origin,
      trackOffset: rowOf(clip) - top,
      groupId: null,
      locked: range ? false : clip.locked,
    })),
    pool: new Map([...pool].filter(([id]) => sources.has(id)).map(([id, source]) => [id, unsaved(source)])),
  };
}

/**
 * Puts copied clips or copied audio at the cursor, from the selected track on, and selects what came. Clips go back to
 * their own tracks unless another one was selected since: which of them is selected depends on how they were.
 */
export async function pasteIntoSession(
  app: App,
  session: SessionDocument,
  clipboard: SessionClipboard | AudioClipboard,
): Promise<void> {
  // Audio at another rate takes a while, in which cursor and selection move on.
  const { cursor: at, selectedTrack } = session;
  const ownTrack =
    clipboard.type === 'clips' &&
    clipboard.sessionId === session.id &&
    clipboard.selectedTrack === selectedTrack &&
    findTrack(session.state, clipboard.topTrack);
  const trackId = ownTrack ? ownTrack.id : selectedTrack;
  const clips =
    clipboard.type === 'clips'
      ? bringClips(app, session, clipboard)
      : [await bringAudio(app, session, clipboard)];
  const placed = placeClips(session.state, clips, {
    at,
    row: Math.max(0, nearestVisibleRow(session.state, trackId)),
    avoidsOverlap: insertOptions.avoidOverlap,
  });
  const ids = placed.clips.map(({ id }) => id);
  session.apply('Paste', fitToSources(session, placed.state, clips), { clips: ids });
  resyncSession(app, session);
}

/** Files may have become shorter since their clips were copied. */
function fitToSources(
  session: SessionDocument,
  state: SessionState,
  clips: readonly UnplacedClip[],
): SessionState {
  return clips.reduce((fitted, { sourceId }) => {
    const length = session.sourceLength(sourceId);
    return length > 0 ? fitClipsToSource(fitted, sourceId, length) : fitted;
  }, state);
}

/** Copied audio becomes a file of its own, which clips can then play and the user edit. */
async function bringAudio(
  app: App,
  session: SessionDocument,
  { channels: copied, sampleRate }: AudioClipboard,
): Promise<UnplacedClip> {
  const rate = session.sampleRate;
  const channels: readonly SampleChannel[] =
    sampleRate === rate ? copied : await resampleChannels(copied, sampleRate, rate, createYielder());
  const name = app.uniqueName('Pasted Audio', '.wav');
  const file = app.addDocument(new AudioDocument({ name, sampleRate: rate, channels }), { activate: false });
  app.activate(session);
  const sourceId = await sourceFromDocument(session, file);
  const { length } = channels[0];
  const clip = createClip({ trackId: '', sourceId, name: stripExtension(name), length });
  return { ...clip, trackOffset: 0, channels: channels.length };
}
