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
import { sessionMediaFolder } from '../../session/media-names';
import { parseSession } from '../../session/parse-session';
import { withFolderLock } from './save';

interface StoredSession {
  readonly name: string;
  readonly mediaFolder: string;
  /** The paths of the files that it needs. */
  readonly media: readonly string[];
}

/**
 * Runs the deletion of a stored file or folder. `remove` is given what to delete along with it: the media folder of a
 * session or, if another session shares it, the files that only this one needs. Rejects if another session needs the
 * file itself.
 */
export async function deleteWithMedia(
  path: string,
  remove: (media: readonly string[]) => Promise<void>,
): Promise<void> {
  if (!isSessionFileName(path)) {
    const user = (await readOtherSessions(path)).find((session) => needs(session, path));
    if (user) throw new UserError(`The session "${user.name}" needs these media. Delete the session first.`);
    return remove([]);
  }
  const session = await readSession(path);
  const { mediaFolder } = session;
  // Another tab may be saving this session, or one that shares the folder.
  await withFolderLock(mediaFolder, async () => {
    const others = await readOtherSessions(path);
    const files = (await listCloudFolder(mediaFolder)).map((item) => item.path);
    // Media that no session needs may be a take of any session that shares the folder. The media of a damaged
    // session are unknown.
    const isShared = others.some((other) => other.mediaFolder === mediaFolder);
    const own = isShared ? files.filter((file) => session.media.includes(file)) : files;
    const unused = own.filter((file) => !others.some((other) => needs(other, file)));
    const isAll = files.length > 0 && unused.length === files.length;
    await remove(isAll ? [mediaFolder] : unused);
  });
}

/** Reads the sessions that can have media at a path, or share those of a session there. */
async function readOtherSessions(path: string): Promise<StoredSession[]> {
  const folder = cloudParentPath(path);
  const places = new Set([folder, cloudParentPath(folder), await appFolder()]);
  const items = (await Promise.all([...places].map(listCloudFolder))).flat();
  const sessions = items.filter((item) => !isFolderItem(item) && isSessionFileName(item.name));
  return Promise.all(
    sessions.filter((session) => !isIn(session.path, path)).map((session) => readSession(session.path)),
  );
}

async function readSession(path: string): Promise<StoredSession> {
  const folder = cloudParentPath(path);
  const name = path.slice(path.lastIndexOf('/') + 1);
  const mediaFolderOf = (savedAs: string) => joinPath(folder, sessionMediaFolder(savedAs));
  try {
    const { name: savedAs, sources, video } = parseSession(await (await readCloudFile(path)).text());
    const files = [...sources.map(({ file }) => file), video?.file];
    const media = files.flatMap((file) => (file ? joinPath(folder, file) : []));
    return { name, mediaFolder: mediaFolderOf(savedAs || name), media: [...media, video?.path ?? []].flat() };
  } catch {
    // A damaged session can be deleted. Until then, it may need all files in its media folder.
    const mediaFolder = mediaFolderOf(name);
    return { name, mediaFolder, media: [mediaFolder] };
  }
}

/** Whether a session needs a file, or one in a folder. */
function needs({ media }: StoredSession, path: string): boolean {
  return media.some((file) => isIn(file, path) || isIn(path, file));
}

function isIn(path: string, folder: string): boolean {
  return path === folder || path.startsWith(`${folder}/`);
}
