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
import { sourceFromDocument } from './mirrors';

export interface InsertPlace {
  /** Where somebody pointed, whatever lies there. Null: on new tracks. Default: on the next tracks that are free. */
  trackId?: string | null;
  /** Where the search for them begins. Default: the one that is selected. */
  selectedTrack?: string | null;
  /** Default: the session's cursor. */
  at?: number;
  /** What of the first document is inserted, in its own frames. */
  range?: readonly [from: number, to: number];
}

export interface InsertedClip {
  readonly doc: AudioDocument;
  readonly clip: Clip;
}

/**
 * Run after clips were placed and before they are recorded, such as to bring the picture of a video along. Each may
 * answer with another state. They run anew when the session is edited meanwhile.
 */
export const insertHooks = new Set<
  (
    app: App,
    session: SessionDocument,
    state: SessionState,
    inserted: readonly InsertedClip[],
  ) => Promise<SessionState | undefined>
>();

/** Puts open files on the session's tracks as one step, and gives the ids of their clips. */
export async function insertDocs(
  app: App,
  session: SessionDocument,
  documents: readonly AppDocument[],
  { trackId, selectedTrack = session.selectedTrack, at = session.cursor, range }: InsertPlace = {},
): Promise<string[]> {
  const audio = documents
    .filter((document) => document instanceof AudioDocument)
    .filter(({ length }) => length > 0);
  if (audio.length === 0) return [];
  const arriving: UnplacedClip[] = [];
  const inRow = insertOptions.sameTrack && audio.length > 1;
  let start = 0;
  for (const doc of audio) {
    const sourceId = await sourceFromDocument(session, doc);
    const span = spanOf(session, sourceId, doc, arriving.length === 0 ? range : undefined);
    const clip = createClip({ trackId: '', sourceId, name: stripExtension(doc.name), start, ...span });
    arriving.push({ ...clip, trackOffset: inRow ? 0 : arriving.length, channels: doc.channelCount });
    if (inRow) start += span.length;
  }
  let before: SessionState;
  let state: SessionState;
  let clips: readonly Clip[];
  do {
    before = session.state;
    ({ state, clips } = placeClips(before, arriving, {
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

/** Opens files beside the session and puts them on its tracks. Those that are no audio only open. */
export async function insertFiles(
  app: App,
  session: SessionDocument,
  items: readonly OpenItem[],
  place?: InsertPlace,
): Promise<string[]> {
  // Long files take a while, in which cursor and selection move on.
  const { selectedTrack, cursor: at } = session;
  const opened = await app.files!.openItems(items, { activate: false });
  app.activate(session);
  return insertDocs(app, session, opened, { selectedTrack, at, ...place });
}

/** What of a source the clip plays, at the session's rate. */
function spanOf(
  session: SessionDocument,
  sourceId: string,
  doc: AudioDocument,
  range?: InsertPlace['range'],
) {
  const length = session.sourceLength(sourceId);
  if (!range) return { offset: 0, length };
  const [from, to] = range;
  const scale = session.sampleRate / doc.sampleRate;
  const offset = Math.round(from * scale);
  return { offset, length: Math.max(1, Math.min(length - offset, Math.round((to - from) * scale))) };
}
