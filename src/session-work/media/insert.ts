import { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { countOf } from '../../core/count-of';
import type { AppDocument } from '../../core/documents/document';
import { stripExtension } from '../../core/file-names';
import type { OpenItem } from '../../core/file-service';
import { announce } from '../../core/ui/toast';
import type { SessionDocument } from '../../session/document';
import { topLevel } from '../../session/edits/clips';
import { addTrack } from '../../session/edits/tracks';
import { trackInSight } from '../../session/edits/visibility';
import { insertOptions } from '../../session/insert-options';
import { audioTracks, audioTracksInSight, clipEnd, trackClips } from '../../session/queries';
import {
  type Clip,
  createClip,
  type SessionState,
  type Track,
  type TrackChannels,
} from '../../session/records';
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

interface Item {
  readonly doc: AudioDocument;
  readonly sourceId: string;
  readonly offset: number;
  readonly length: number;
  readonly start: number;
  /** Rows below the first one. */
  readonly row: number;
}

/** Puts open files on the session's tracks as one step, and gives the ids of their clips. */
export async function insertDocs(
  app: App,
  session: SessionDocument,
  documents: readonly AppDocument[],
  { trackId, selectedTrack = session.selectedTrack, at = session.cursor, range }: InsertPlace = {},
): Promise<string[]> {
  const audio = documents.filter((document) => document instanceof AudioDocument && document.length > 0);
  if (audio.length === 0) return [];
  const items: Item[] = [];
  const inRow = insertOptions.sameTrack && audio.length > 1;
  let start = Math.max(0, Math.round(at));
  for (const doc of audio as AudioDocument[]) {
    const sourceId = await sourceFromDocument(session, doc);
    const span = spanOf(session, sourceId, doc, items.length === 0 ? range : undefined);
    items.push({ doc, sourceId, ...span, start, row: inRow ? 0 : items.length });
    if (inRow) start += span.length;
  }
  const avoidsOverlap = trackId === undefined || insertOptions.avoidOverlap;
  const firstTrack = trackId === undefined ? selectedTrack : trackId;
  let placed: Placed;
  let before: SessionState;
  do {
    before = session.state;
    placed = placeItems(before, items, firstTrack, avoidsOverlap);
    for (const hook of insertHooks) {
      const state = await hook(app, session, placed.state, placed.inserted);
      if (state) placed = { ...placed, state };
    }
  } while (session.state !== before);
  const clips = placed.inserted.map(({ clip }) => clip);
  const ids = clips.map(({ id }) => id);
  const selected = { clips: ids, track: clips[0].trackId };
  session.apply(clips.length > 1 ? 'Insert Files' : 'Insert File', placed.state, selected);
  announce(`${countOf(clips.length, 'clip')} inserted`);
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

interface Placed {
  readonly state: SessionState;
  readonly inserted: readonly InsertedClip[];
}

/**
 * Adds the tracks that are missing, below the last one that there is. In a 5.1 session, files of six channels go on tracks
 * of six.
 */
function placeItems(
  before: SessionState,
  items: readonly Item[],
  trackId: string | null,
  avoidsOverlap: boolean,
): Placed {
  let state = before;
  let first = audioTracksInSight(state).indexOf(trackInSight(state, trackId));
  if (avoidsOverlap && first >= 0) {
    const blocks = items.map(({ row, start, length }) => ({
      trackOffset: row,
      start,
      end: start + length,
    }));
    first += freeTrackOffset(state, first, blocks);
  }
  const z = topLevel(state);
  /** The track of each row. */
  const rows: (Track | undefined)[] = first < 0 ? [] : audioTracksInSight(state).slice(first);
  const inserted = items.map(({ doc, sourceId, offset, length, start, row }): InsertedClip => {
    const room = { start, end: start + length };
    const placed = { ...state, clips: state.clips.slice(before.clips.length) };
    const surround = state.master.channels === 6 && doc.channelCount >= 6;
    const tracks = audioTracks(state);
    let track = rows[row];
    if (track && surround && track.channels !== 6) track = freeSurroundTrack(state, room);
    else if (track && !isFree(placed, track.id, room)) track = undefined;
    if (!track) {
      const channels = surround ? 6 : (Math.min(2, doc.channelCount) as TrackChannels);
      ({ state, track } = addTrack(state, { channels, afterId: tracks.at(-1)?.id }));
      rows[row] ??= track;
    }
    const name = stripExtension(doc.name);
    const clip = createClip({ trackId: track.id, sourceId, name, start, offset, length, z });
    state = { ...state, clips: [...state.clips, clip] };
    return { doc, clip };
  });
  return { state, inserted };
}

/** Where audio of six channels keeps all of them. */
export function freeSurroundTrack(state: SessionState, room: Span): Track | undefined {
  return audioTracksInSight(state).find(({ id, channels }) => channels === 6 && isFree(state, id, room));
}

interface Span {
  readonly start: number;
  readonly end: number;
}

interface Block extends Span {
  /** Rows below the first one. */
  readonly trackOffset: number;
}

/** By how many rows blocks have to go down to lie over no clip. */
export function freeTrackOffset(state: SessionState, firstRow: number, blocks: readonly Block[]): number {
  const tracks = audioTracksInSight(state);
  for (let down = 0; down < tracks.length; down++) {
    const fits = (block: Block) => {
      const track = tracks[firstRow + down + block.trackOffset];
      return !track || isFree(state, track.id, block);
    };
    if (blocks.every(fits)) return down;
  }
  return tracks.length;
}

/** Whether no clip of a track lies between two frames. */
function isFree(state: SessionState, trackId: string, { start, end }: Span): boolean {
  return trackClips(state, trackId).every((clip) => clip.start >= end || clipEnd(clip) <= start);
}
