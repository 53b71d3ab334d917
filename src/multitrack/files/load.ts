import type { App } from '../../core/app';
import { cancellation } from '../../core/command';
import type { DocumentSource } from '../../core/documents/document';
import { findFileByName } from '../../core/file-names';
import { pluralize } from '../../core/pluralize';
import { importsFolder } from '../../core/storage-place';
import { runFileTask } from '../../files/file-task';
import { type FileOpener, openingProgressDelay } from '../../files/open';
import { cloudParentPath, joinPath, readCloudFile } from '../../files/sdk';
import { SessionDocument } from '../../session/document';
import type { SourceEntry } from '../../session/format';
import { parseSession } from '../../session/parse-session';
import { originalSourceId } from '../../session/pool';
import type { Clip } from '../../session/records';
import { isMusicCut } from '../../session/remix/plan';
import { type MediaEntry, MediaLoader, type MediaLocator } from './load-media';
import { loadSessionVideo } from './video-media';

export interface StoredSession extends MediaLocator {
  readonly text: string;
  readonly name: string;
  readonly source: DocumentSource;
}

/**
 * Opens a session. Its media are opened as audio documents, so that they can be edited. Missing ones are reported, and
 * their clips stay offline. The caller adds the session to the App. Shows progress if it takes a while. If the user
 * cancels, everything is closed again.
 */
export async function loadSession(app: App, stored: StoredSession): Promise<SessionDocument> {
  const session = await runFileTask(
    `Opening ${stored.name}`,
    async (report, signal) => {
      const media = new MediaLoader(app, stored, folderOf(stored.source), signal);
      try {
        return await readSession(app, stored, media, report);
      } finally {
        if (signal.aborted) await media.close();
      }
    },
    { delay: openingProgressDelay, detail: 'Reading its media...' },
  );
  if (!session) throw cancellation();
  return session;
}

/** The folder in which a session file and its media are stored. Null: it is not stored. */
function folderOf({ type, path }: DocumentSource): string | null {
  return type === 'ombrix' && path ? cloudParentPath(path) : null;
}

async function readSession(
  app: App,
  { text, name, source, findMedia, isElsewhere, recover }: StoredSession,
  media: MediaLoader,
  report: (fraction: number) => void,
): Promise<SessionDocument> {
  const { state, sources, video, view } = parseSession(text);
  const session = new SessionDocument({ name, state, source });
  if (view) session.setView(view.start, view.end, { silent: true });
  const folder = folderOf(source);
  const [loaded] = await Promise.all([media.open(session, sources, report), app.multitrack!.prepare()]);
  const missing = new Set(sources.filter(({ id }) => !loaded.has(id)));
  const { modified: saved = Number.POSITIVE_INFINITY } = source;
  const isNewer = (entry: SourceEntry) =>
    recover?.(entry).file !== undefined || (loaded.get(entry.id)?.stored?.version ?? 0) > saved;
  const newer = new Map(sources.filter(isNewer).map(({ id }) => [id, loaded.get(id)?.channels[0].length]));
  const known = new Set(sources.map(({ id }) => id));
  const isRendered = ({ id }: SourceEntry) =>
    state.clips.some((clip) => {
      const original = originalSourceId(clip);
      return clip.sourceId === id && original !== id && known.has(original);
    });
  // Only edits by hand make a render newer than its session file.
  const isEdited = (entry: SourceEntry) => entry.edited || (newer.has(entry.id) && isRendered(entry));
  const edited = new Set(sources.filter(isEdited).map(({ id }) => id));
  for (const id of outdatedRenders(state.clips, newer)) if (!edited.has(id)) loaded.delete(id);
  // Added in the order of the session file, which the next save keeps.
  for (const entry of sources) {
    const { id, name } = entry;
    const stored = folder ? { path: joinPath(folder, entry.file) } : undefined;
    const source = loaded.get(id) ?? { id, name, channels: [], offline: true, missing: entry, stored };
    session.addSource(edited.has(id) ? { ...source, render: null } : source);
  }
  // Unedited renders are rendered again, so only their original is reported as missing.
  const isReported = (entry: SourceEntry) => missing.has(entry) && (entry.edited || !isRendered(entry));
  const names = sources.filter(isReported).map(({ name }) => name);
  const videoFolder = video && isElsewhere?.(video) ? null : folder;
  if (video && !(await loadSessionVideo(session, video, videoFolder, findMedia)))
    names.push(video.name || 'Video');
  reportMissing(app, names);
  return session;
}

/**
 * The ids of renders whose original was edited since. `edited` contains the new length of each edited source. They are
 * rendered again, except remixes of music that was cut: these keep their sound, as in an open session.
 */
function outdatedRenders(clips: readonly Clip[], edited: ReadonlyMap<string, number | undefined>): string[] {
  const isOutdated = (clip: Clip) => {
    const original = originalSourceId(clip);
    const length = edited.get(original);
    const isRender = original !== clip.sourceId;
    return isRender && length !== undefined && !(clip.remix && isMusicCut(clip.remix, length));
  };
  return clips.filter(isOutdated).map(({ sourceId }) => sourceId);
}

function reportMissing(app: App, names: readonly string[]): void {
  if (names.length === 0) return;
  const shown = names.slice(0, 3).join(', ') + (names.length > 3 ? '...' : '');
  const files = pluralize(names.length, 'media file');
  app.notify(`${files} could not be found: ${shown}. Those clips are offline.`, { error: true });
}

/**
 * Opens a session file. Its media are taken from the files that were selected together with it on the device, or else
 * from its folder.
 */
export const openSessionFile: FileOpener = async (app, file, name, source, { items, consumed }) => {
  const folder = folderOf(source);
  const fromDevice = items.filter(
    (item) => item instanceof File || item.path.startsWith(`${importsFolder}/`),
  );
  const chosen = ({ file = '' }: MediaEntry) => findFileByName(fromDevice, file.split('/').at(-1)!);
  return loadSession(app, {
    text: await file.text(),
    name,
    source,
    isElsewhere: (entry) => chosen(entry) !== undefined,
    async findMedia(entry) {
      const item = chosen(entry);
      if (item) {
        consumed.add(item);
        return item instanceof File ? item : readCloudFile(item.path);
      }
      return folder && entry.file ? readCloudFile(joinPath(folder, entry.file)) : null;
    },
  });
};
