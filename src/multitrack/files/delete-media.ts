import { UserError } from '../../core/command';
import { isSessionFileName } from '../../core/session';
import {
  appFolder,
  cloudParentPath,
  isFolderItem,
  joinPath,
  listCloudFolder,
  readCloudFile,
} from '../../files/sdk';
import type { CloudItem } from '../../host/sdk';
import { type ParsedSession, parseSession } from '../../session/format';
import { sessionMediaFolder } from '../../session/media-names';
import { withFolderLock } from './save';

interface StoredSession {
  readonly name: string;
  readonly path: string;
  readonly mediaFolder: string;
  /** The paths of its media. */
  readonly media: readonly string[];
}

/**
 * Runs the deletion of a stored file or folder. `remove` is given what to delete along with it: the media folder of a
 * session or, if another session uses some of these files, the rest of them. Rejects if another session needs the file
 * itself.
 */
export async function deleteWithMedia(
  path: string,
  remove: (media: readonly string[]) => Promise<void>,
): Promise<void> {
  const folder = cloudParentPath(path);
  const places = new Set([folder, cloudParentPath(folder), await appFolder()]);
  const sessions = (await Promise.all([...places].map(readSessions))).flat();
  const others = sessions.filter((session) => !isIn(session.path, path));
  const isNeeded = (media: string) =>
    others.find((session) => session.media.some((file) => isIn(file, media)));
  const user = isNeeded(path);
  if (user) throw new UserError(`The session "${user.name}" needs these media. Delete the session first.`);
  const deleted = sessions.find((session) => session.path === path);
  if (!deleted) return remove([]);
  const { mediaFolder } = deleted;
  // A save that is under way in another tab writes only the media that have changed.
  await withFolderLock(mediaFolder, async () => {
    const files = (await listCloudFolder(mediaFolder)).map((item) => item.path);
    await remove(isNeeded(mediaFolder) ? files.filter((file) => !isNeeded(file)) : [mediaFolder]);
  });
}

async function readSessions(folder: string): Promise<StoredSession[]> {
  const items = await listCloudFolder(folder);
  return Promise.all(
    items.filter((item) => !isFolderItem(item) && isSessionFileName(item.name)).map(readSession),
  );
}

async function readSession({ name, path }: CloudItem): Promise<StoredSession> {
  const folder = cloudParentPath(path);
  const text = await (await readCloudFile(path)).text();
  // A damaged session can't be opened any more, but deleted.
  const { name: savedAs, sources, video } = readIfValid(text) ?? { name, sources: [], video: null };
  const files = [...sources.map(({ file }) => file), video?.file];
  const media = files.flatMap((file) => (file ? joinPath(folder, file) : []));
  return {
    name,
    path,
    mediaFolder: joinPath(folder, sessionMediaFolder(savedAs || name)),
    media: video?.path ? [...media, video.path] : media,
  };
}

function readIfValid(text: string): Pick<ParsedSession, 'name' | 'sources' | 'video'> | null {
  try {
    return parseSession(text);
  } catch {
    return null;
  }
}

function isIn(path: string, folder: string): boolean {
  return path === folder || path.startsWith(`${folder}/`);
}
