import type { AudioState } from '../audio/state';
import { normalizeForSearch } from '../core/file-names';
import type { SessionDocument } from './document';
import { reserveMediaName, sanitizeMediaName, sessionFileName, sessionMediaFolder } from './media-names';
import { isEditedRender, isInMediaFolder, type Pool, type PoolSource } from './pool';
import { sessionVideoEntry, type VideoMedia } from './video';

export const sessionFormatId = 'quavelle-session';
export const sessionFormatVersion = 1;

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
    version: sessionFormatVersion,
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
      `${mediaFolder}/${reserveMediaName(sanitizeMediaName(name), 'wav', taken)}`;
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
