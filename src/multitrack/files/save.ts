import type { App } from '../../core/app';
import { downloadBlob } from '../../files/download';
import { keepStorage } from '../../files/persistent-storage';
import { addRecentFile } from '../../files/recent';
import { placeText } from '../../files/save';
import { confirmNewest } from '../../files/save-target';
import {
  cloudParentPath,
  isCloudSignedIn,
  isNotThere,
  joinPath,
  listCloudFolder,
  ombrixSdk,
  saveWithCloudPicker,
  versionOf,
  writeCloudFile,
} from '../../files/sdk';
import type { SessionDocument } from '../../session/document';
import { type SerializedSession, serializeSession } from '../../session/format';
import { sessionBaseName, sessionFileName, sessionMediaFolder } from '../../session/media-names';
import { buildSessionZip } from './archive';
import { encodeMedia } from './media-file';
import { saveSessionVideo } from './video-media';

export interface SaveSessionOptions {
  readonly saveAs?: boolean;
  /** Leaves the document as it is. */
  readonly copy?: boolean;
}

const saves = new WeakMap<SessionDocument, Promise<unknown>>();

/**
 * Writes a session beside its media, or downloads it with them where there is no storage. False when the user
 * cancelled. A session's saves run one after the other; edits made meanwhile leave it changed.
 */
export async function saveSession(
  app: App,
  session: SessionDocument,
  options: SaveSessionOptions = {},
): Promise<boolean> {
  const earlier = saves.get(session);
  const saving = (async () => {
    await earlier?.catch(() => {});
    await session.renders?.whenIdle();
    return ombrixSdk() && isCloudSignedIn() ? store(app, session, options) : download(app, session, options);
  })();
  saves.set(session, saving);
  return saving;
}

/** Hands a copy of the session to the user, with all its media in one file. */
export async function downloadSession(app: App, session: SessionDocument): Promise<void> {
  await session.renders?.whenIdle();
  await download(app, session, { copy: true });
}

async function store(
  app: App,
  session: SessionDocument,
  { saveAs, copy }: SaveSessionOptions,
): Promise<boolean> {
  keepStorage();
  const { source } = session;
  const isOwn = !saveAs && !copy && source.type === 'ombrix' && /\.qvsx$/i.test(source.path ?? '');
  let path = isOwn ? source.path! : null;
  let name = sessionFileName(session.name);
  if (path && !(await confirmNewest(session))) return false;
  if (!path) {
    const file = await saveWithCloudPicker(jsonFile(serializeSession(session, { name })), name);
    if (!file) return false;
    ({ path, name } = file);
  }
  const folder = cloudParentPath(path);
  // Two versions may have one media folder. What is edited in the one is nothing to the other.
  const sameFile = path === source.path;
  const ownPaths = sameFile ? [...session.pool.values()].map(({ savedPath }) => savedPath) : [];
  const taken = await namesOfOthers(ownPaths, joinPath(folder, sessionMediaFolder(name)));
  const { state } = session;
  const serialized = serializeSession(session, { name, folder, sameFile, taken });
  if (serialized.video) await saveSessionVideo(app, session, serialized.video, folder, copy);
  await storeMedia(app, session, serialized, folder, copy);
  const stored = await writeCloudFile(path, jsonFile(serialized));
  if (!copy) {
    session.source = { type: 'ombrix', path, modified: versionOf(stored) };
    if (session.name !== name) session.rename(name);
    session.markSaved(state);
    addRecentFile(app, { name, path });
  }
  app.setStatus(isOwn ? `Saved ${name}` : `Saved ${name} to ${placeText(folder)}`);
  return true;
}

function jsonFile({ text }: SerializedSession): Blob {
  return new Blob([text], { type: 'application/json' });
}

/** Files in the media folder that are not this session's, such as another one's with the same short name. */
async function namesOfOthers(
  ownPaths: readonly (string | undefined)[],
  mediaFolder: string,
): Promise<string[]> {
  const own = new Set(ownPaths);
  const files = await listCloudFolder(mediaFolder).catch((error) => {
    if (isNotThere(error)) return [];
    throw error;
  });
  return files
    .filter((file) => !own.has(joinPath(mediaFolder, file.name)))
    .map((file) => file.name.toLowerCase());
}

/** Writes the media whose sound or place is not what the storage has. */
async function storeMedia(
  app: App,
  session: SessionDocument,
  { media }: SerializedSession,
  folder: string,
  copy?: boolean,
): Promise<void> {
  let written = 0;
  for (const { id, file, channels, sampleRate } of media) {
    const source = session.pool.get(id);
    const savedPath = joinPath(folder, file);
    const isThere = source?.savedPath === savedPath && source.savedRef === channels;
    if (!source || channels.length === 0 || isThere) continue;
    app.setStatus(`Saving media ${++written}...`);
    await writeCloudFile(savedPath, await encodeMedia({ channels, sampleRate }));
    if (!copy) session.updateSource(id, { savedPath, savedRef: channels });
  }
}

async function download(app: App, session: SessionDocument, { copy }: SaveSessionOptions): Promise<boolean> {
  const { state } = session;
  const fileName = `${sessionBaseName(session.name)}.zip`;
  await downloadBlob(await buildSessionZip(session), fileName);
  if (!copy) session.markSaved(state);
  app.setStatus(`Downloaded ${fileName}`);
  return true;
}
