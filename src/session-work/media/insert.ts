import { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { AppDocument } from '../../core/documents/document';
import { stripExtension } from '../../core/file-names';
import type { OpenItem } from '../../core/file-service';
import { pluralize } from '../../core/pluralize';
import { announce } from '../../core/ui/toast';
import type { SessionDocument } from '../../session/document';
import { nearestVisibleRow, placeClips, type UnplacedClip } from '../../session/edits/place-clips';
import { insertOptions } from '../../session/insert-options';
import { type Clip, createClip, type SessionState } from '../../session/records';
import { sourceFromDocument } from './linked-sources';

export interface InsertPosition {
  /** The track to insert into, even over other clips. Null: new tracks. Default: the next tracks with free space. */
  trackId?: string | null;
  /** The first track to search for free space. Default: the selected one. */
  selectedTrack?: string | null;
  /** In frames. Default: the cursor. */
  at?: number;
  /** The range of the first document to insert, in its own frames. */
  range?: readonly [from: number, to: number];
}

export interface InsertedClip {
  readonly doc: AudioDocument;
  readonly clip: Clip;
}

/**
 * Run after clips were placed and before the edit is recorded, such as to add the video of a file. Each can return
 * another state. They run again if the session was edited in the meantime.
 */
export const insertHooks = new Set<
  (
    app: App,
    session: SessionDocument,
    state: SessionState,
    inserted: readonly InsertedClip[],
  ) => Promise<SessionState | undefined>
>();

/** Inserts open files as clips, as one undo step. Returns the ids of the clips. */
export async function insertDocs(
  app: App,
  session: SessionDocument,
  documents: readonly AppDocument[],
  { trackId, selectedTrack = session.selectedTrack, at = session.cursor, range }: InsertPosition = {},
): Promise<string[]> {
  const audio = documents
    .filter((document) => document instanceof AudioDocument)
    .filter(({ length }) => length > 0);
  if (audio.length === 0) return [];
  const unplaced: UnplacedClip[] = [];
  const onOneTrack = insertOptions.sameTrack && audio.length > 1;
  let start = 0;
  for (const doc of audio) {
    const sourceId = await sourceFromDocument(session, doc);
    const span = spanOf(session, sourceId, doc, unplaced.length === 0 ? range : undefined);
    const clip = createClip({ trackId: '', sourceId, name: stripExtension(doc.name), start, ...span });
    unplaced.push({ ...clip, trackOffset: onOneTrack ? 0 : unplaced.length, channels: doc.channelCount });
    if (onOneTrack) start += span.length;
  }
  let before: SessionState;
  let state: SessionState;
  let clips: readonly Clip[];
  do {
    before = session.state;
    ({ state, clips } = placeClips(before, unplaced, {
      at: Math.max(0, Math.round(at)),
      row: nearestVisibleRow(before, trackId === undefined ? selectedTrack : trackId),
      avoidsOverlap: trackId === undefined || insertOptions.avoidOverlap,
      aboveBuses: true,
    }));
    const inserted = clips.map((clip, i) => ({ doc: audio[i], clip }));
    for (const hook of insertHooks) state = (await hook(app, session, state, inserted)) ?? state;
  } while (session.state !== before);
  const ids = clips.map(({ id }) => id);
  const selected = { clips: ids, track: clips[0].trackId };
  session.apply(clips.length > 1 ? 'Insert Files' : 'Insert File', state, selected);
  announce(`${pluralize(clips.length, 'clip')} inserted`);
  return ids;
}

/** Opens files and inserts those that have audio. */
export async function insertFiles(
  app: App,
  session: SessionDocument,
  items: readonly OpenItem[],
  place?: InsertPosition,
): Promise<string[]> {
  // The cursor and the selection can change while files are opened.
  const { selectedTrack, cursor: at } = session;
  const opened = await app.files!.openItems(items, { activate: false });
  app.activate(session);
  return insertDocs(app, session, opened, { selectedTrack, at, ...place });
}

/** The range of a source that the clip plays, at the session's sample rate. */
function spanOf(
  session: SessionDocument,
  sourceId: string,
  doc: AudioDocument,
  range?: InsertPosition['range'],
) {
  const length = session.sourceLength(sourceId);
  if (!range) return { offset: 0, length };
  const [from, to] = range;
  const scale = session.sampleRate / doc.sampleRate;
  const offset = Math.round(from * scale);
  return { offset, length: Math.max(1, Math.min(length - offset, Math.round((to - from) * scale))) };
}
