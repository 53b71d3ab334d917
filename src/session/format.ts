import type { AudioState } from '../audio/state';
import { UserError } from '../core/command';
import { newId } from '../core/documents/new-id';
import { normalizeForSearch } from '../core/file-names';
import { isRecord } from '../core/setting-validators';
import type { SessionDocument } from './document';
import { normalizeVisibilityPresets } from './edits/visibility';
import { sanitizeMediaName, sessionFileName, sessionMediaFolder, takeMediaName } from './media-names';
import { isEditedRender, isInMediaFolder, type Pool, type PoolSource } from './pool';
import { mediaFile } from './read-fields';
import { readClip, readMarker, readTrack, readVideoEntry } from './read-records';
import { type Clip, createTrack, type SessionState } from './records';
import { sessionVideoEntry, type VideoEntry, type VideoMedia, videoClipFromFile } from './video';

export const sessionFormatId = 'quavelle-session';
const version = 1;

/** The entry of a source in a session file. */
export interface SourceEntry {
  readonly id: string;
  readonly name: string;
  /** Relative to the session file. */
  readonly file: string;
  readonly sampleRate: number;
  readonly channels: number;
  readonly frames: number;
  /** Whether it is a stretched or remixed clip whose audio was edited afterwards. */
  readonly edited?: boolean;
}

/** An audio file of a session, and its channels. */
export interface SessionMedia {
  readonly id: string;
  readonly file: string;
  readonly channels: PoolSource['channels'];
  readonly sampleRate: number;
  /** The state of the linked open file. Absent: the file stores only audio, without markers and metadata. */
  readonly fileState?: AudioState;
}

export interface SerializeOptions {
  /** The name of the session file. The media folder is named after it. */
  readonly name?: string;
  /** Stores the video in the media folder, even if it has a path of its own. */
  readonly embedVideo?: boolean;
  /**
   * Stores sources with the same audio in one file, such as the tracks of a take. Only for exports, in which no source
   * is rewritten on its own.
   */
  readonly shareFiles?: boolean;
  /** The folder of the session file. */
  readonly folder?: string;
  /** Paths of media that the session can overwrite. Their sources keep them. */
  readonly writable?: Pick<ReadonlySet<string>, 'has'>;
  /** Names that are taken in the media folder, normalized by `normalizeForSearch`. */
  readonly taken?: Iterable<string>;
}

export interface SerializedSession {
  readonly text: string;
  readonly media: readonly SessionMedia[];
  readonly video: VideoMedia | null;
}

/** Serializes a session. Returns the text of its file and the media to store with it. */
export function serializeSession(
  session: SessionDocument,
  { name = session.name, embedVideo = false, ...options }: SerializeOptions = {},
): SerializedSession {
  const { pool, state, view } = session;
  const folder = sessionMediaFolder(name);
  const taken = new Set(options.taken);
  const media = assignFiles(session, folder, taken, options);
  const video = sessionVideoEntry(session, { folder, embed: embedVideo, taken });
  const document = {
    format: sessionFormatId,
    version,
    name: sessionFileName(name),
    session: state,
    sources: media.map((item) => describeSource(pool.get(item.id)!, item)),
    ...(video && { video: video.entry }),
    view: { start: Math.round(view.start), end: Math.round(view.end) },
  };
  const files = new Map(media.map((item) => [options.shareFiles ? item.file : item.id, item]));
  return { text: JSON.stringify(document, null, 1), media: [...files.values()], video: video?.media ?? null };
}

/** Assigns a file to each source that is in use, and adds new names to `taken`. */
function assignFiles(
  { pool, usedSources, sampleRate }: SessionDocument,
  mediaFolder: string,
  taken: Set<string>,
  { shareFiles = false, folder = '', writable = new Set() }: SerializeOptions,
): SessionMedia[] {
  const kept = keptFiles(pool, folder, writable);
  for (const file of kept.values()) taken.add(normalizeForSearch(file.split('/').at(-1)!));
  const shared = new Map<PoolSource['channels'], string>();
  const used = [...pool.values()].filter(({ id }) => usedSources.has(id));
  return used.map((source): SessionMedia => {
    const { id, name, failed, pending, stateRef } = source;
    // A pending render is repeated when the session is opened.
    const isRendered = !failed && !pending;
    const channels = isRendered ? source.channels : [];
    const hasFileState =
      stateRef?.sampleRate === sampleRate && (isInMediaFolder(source) || isSoundOnly(stateRef));
    const fileState = hasFileState ? stateRef : undefined;
    const isShared = shareFiles && channels.length > 0 && (!fileState || isSoundOnly(fileState));
    const file =
      (isRendered && kept.get(id)) ||
      (isShared && shared.get(channels)) ||
      `${mediaFolder}/${takeMediaName(sanitizeMediaName(name), 'wav', taken)}`;
    if (isShared) shared.set(channels, file);
    return { id, file, channels, sampleRate, fileState };
  });
}

function describeSource(source: PoolSource, { id, file, channels, sampleRate }: SessionMedia): SourceEntry {
  const missing = missingEntry(source);
  if (missing) return { ...missing, id, file };
  const { length } = channels;
  const frames = channels[0]?.length ?? 0;
  const edited = isEditedRender(source) && { edited: true };
  return { id, name: source.name, file, sampleRate, channels: length, frames, ...edited };
}

function isSoundOnly({ markers, meta }: AudioState): boolean {
  return markers.length === 0 && Object.keys(meta).length === 0;
}

/**
 * The existing files of sources, relative to the session file. Sources keep their names, even while unused: otherwise
 * undo could restore a source whose file has the audio of another one. Missing media keep their paths.
 */
function keptFiles(
  pool: Pool,
  folder: string,
  writable: NonNullable<SerializeOptions['writable']>,
): Map<string, string> {
  const files = new Map<string, string>();
  for (const source of pool.values()) {
    const { id, stored: { path = '' } = {} } = source;
    const missing = missingEntry(source);
    if (missing && (!folder || path === `${folder}/${missing.file}`)) files.set(id, missing.file);
    else if (writable.has(path)) files.set(id, path.slice(folder.length + 1));
  }
  return files;
}

function missingEntry({ channels, missing }: PoolSource): SourceEntry | undefined {
  return channels.length === 0 ? missing : undefined;
}

export interface ParsedSession {
  readonly name: string;
  readonly state: SessionState;
  readonly sources: readonly SourceEntry[];
  readonly video: VideoEntry | null;
  readonly view: { readonly start: number; readonly end: number } | null;
}

/** Parses a session file. Invalid parts are ignored. Throws if it is not a session at all. */
export function parseSession(text: string): ParsedSession {
  let stored: unknown;
  try {
    stored = JSON.parse(text);
  } catch {
    throw new UserError('This session file is damaged or is not a Quavelle session.');
  }
  if (!isRecord(stored) || stored.format !== sessionFormatId || !isRecord(stored.session)) {
    throw new UserError('This file is not a Quavelle session.');
  }
  if (Number(stored.version) > version) {
    throw new UserError('This session was saved by a newer version of Quavelle.');
  }
  const sources = Array.isArray(stored.sources) ? stored.sources.flatMap((one) => readSource(one) ?? []) : [];
  const { state, video } = readState(
    stored.session,
    new Set(sources.map(({ id }) => id)),
    readVideoEntry(stored.video),
  );
  const { view } = stored;
  return {
    name: typeof stored.name === 'string' ? stored.name : '',
    state,
    sources,
    video,
    view:
      isRecord(view) && isNumber(view.start) && isNumber(view.end)
        ? { start: view.start, end: view.end }
        : null,
  };
}

function readState(
  stored: Record<string, unknown>,
  sourceIds: ReadonlySet<string>,
  entry: VideoEntry | null,
): { state: SessionState; video: VideoEntry | null } {
  const tracks = withoutDuplicates(asArray(stored.tracks).flatMap((track) => readTrack(track) ?? []))
    .filter(({ type }) => type !== 'master')
    .map((track, _, all) => {
      const outputExists = all.some(({ id }) => id === track.output);
      return outputExists ? track : { ...track, output: 'master' };
    });
  const trackIds = new Set(tracks.filter(({ type }) => type === 'audio').map(({ id }) => id));
  const clips = withUniqueIds(
    'c',
    asArray(stored.clips).flatMap((clip) => readClip(clip) ?? []),
  ).filter(
    ({ trackId, sourceId, remix }) =>
      trackIds.has(trackId) && (sourceIds.has(sourceId) || (remix && sourceIds.has(remix.sourceId))),
  );
  const video = videoClipFromFile(stored.video, entry);
  const state: SessionState = {
    sampleRate: Math.round(numberOr(stored.sampleRate, 48_000, 8000, 768_000)),
    bitDepth: Math.round(numberOr(stored.bitDepth, 32, 8, 64)),
    tempo: numberOr(stored.tempo, 120, 20, 400),
    beatsPerBar: Math.round(numberOr(stored.beatsPerBar, 4, 1, 16)),
    metronome: Boolean(stored.metronome),
    ...(typeof stored.metronomeSound === 'string' && { metronomeSound: stored.metronomeSound }),
    autoCrossfade: stored.autoCrossfade !== false,
    tracks,
    master: createTrack({ ...readTrack(stored.master), type: 'master' }),
    clips: clips.map((clip) => withKnownSources(clip, sourceIds)),
    markers: withUniqueIds(
      'm',
      asArray(stored.markers).flatMap((marker) => readMarker(marker) ?? []),
    ),
    ...(isRecord(stored.visibilityPresets) && {
      visibilityPresets: normalizeVisibilityPresets(
        stored.visibilityPresets,
        new Set(tracks.map(({ id }) => id)),
      ),
    }),
    ...(video && { video }),
  };
  return { state, video: video && entry };
}

/** Removes the stretch or remix of a clip if its original source is missing. */
function withKnownSources(clip: Clip, known: ReadonlySet<string>): Clip {
  const { stretch, remix } = clip;
  return {
    ...clip,
    stretch: stretch && known.has(stretch.sourceId) ? stretch : null,
    remix: remix && known.has(remix.sourceId) ? remix : null,
  };
}

function readSource(stored: unknown): SourceEntry | null {
  if (!isRecord(stored)) return null;
  const { id, name } = stored;
  const file = mediaFile(stored.file);
  if (typeof id !== 'string' || file === undefined) return null;
  return {
    id,
    name: typeof name === 'string' && name ? name : 'Audio',
    file,
    sampleRate: numberOr(stored.sampleRate, 48_000, 1, 1e6),
    channels: numberOr(stored.channels, 0, 0, 64),
    frames: numberOr(stored.frames, 0, 0, 2 ** 40),
    ...(stored.edited === true && { edited: true }),
  };
}

function isNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

function asArray(stored: unknown): unknown[] {
  return Array.isArray(stored) ? stored : [];
}

/** Gives duplicates of an id a new one, since an edit would change all of them. Used where no item may be lost. */
function withUniqueIds<Item extends { readonly id: string }>(prefix: string, items: readonly Item[]): Item[] {
  const ids = new Set<string>();
  return items.map((item) => {
    const unique = ids.has(item.id) ? { ...item, id: newId(prefix) } : item;
    ids.add(unique.id);
    return unique;
  });
}

/** Removes items with an id that was there before, since an edit would change all of them. */
function withoutDuplicates<Item extends { readonly id: string }>(items: readonly Item[]): Item[] {
  const ids = new Set<string>();
  return items.filter(({ id }) => !ids.has(id) && ids.add(id));
}

function numberOr(stored: unknown, fallback: number, min: number, max: number): number {
  const value = Number(stored);
  return Number.isFinite(value) && value !== 0 ? Math.min(max, Math.max(min, value)) : fallback;
}
