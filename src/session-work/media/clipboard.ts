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
import { importClips, withoutStoredFile } from './import-clips';
import { resyncSession, sourceFromDocument } from './linked-sources';

/** A copied clip. Its start is relative to the start of the copied range. */
export interface CopiedClip extends Clip {
  /** The number of audio tracks below the topmost copied one, without hidden tracks. */
  readonly trackOffset: number;
}

/** Copied clips with all their sources. */
export interface SessionClipboard {
  readonly type: 'clips';
  /** The id of the session that they were copied from. */
  readonly sessionId: string;
  readonly sampleRate: number;
  /** The topmost copied track, and the copied track that was selected. */
  readonly topTrack: string | undefined;
  readonly selectedTrack: string | undefined;
  readonly clips: readonly CopiedClip[];
  readonly pool: Pool;
}

export function isSessionClipboard(content: unknown): content is SessionClipboard {
  return (content as SessionClipboard | null)?.type === 'clips';
}

/** Copies clips, or the part of them in a range. The order of clips with equal `z` is kept. */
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
  // Pasting selects the track of the first clip, and the next paste starts there.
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
    pool: new Map(
      [...pool].filter(([id]) => sources.has(id)).map(([id, source]) => [id, withoutStoredFile(source)]),
    ),
  };
}

/**
 * Pastes clips or audio at the cursor, from the selected track on, and selects them. Clips return to their original
 * tracks, unless another track was selected since they were copied.
 */
export async function pasteIntoSession(
  app: App,
  session: SessionDocument,
  clipboard: SessionClipboard | AudioClipboard,
): Promise<void> {
  // The cursor and the selection can change during the conversion.
  const { cursor: at, selectedTrack } = session;
  const originalTrack =
    clipboard.type === 'clips' &&
    clipboard.sessionId === session.id &&
    clipboard.selectedTrack === selectedTrack &&
    findTrack(session.state, clipboard.topTrack);
  const trackId = originalTrack ? originalTrack.id : selectedTrack;
  const clips =
    clipboard.type === 'clips'
      ? importClips(app, session, clipboard)
      : [await importAudio(app, session, clipboard)];
  const placed = placeClips(session.state, clips, {
    at,
    row: Math.max(0, nearestVisibleRow(session.state, trackId)),
    avoidsOverlap: insertOptions.avoidOverlap,
  });
  const ids = placed.clips.map(({ id }) => id);
  session.apply('Paste', fitToSources(session, placed.state, clips), { clips: ids });
  resyncSession(app, session);
}

/** Fits clips to sources that have become shorter since they were copied. */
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

/** Opens copied audio as a new file, which clips play and the user can edit. */
async function importAudio(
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
