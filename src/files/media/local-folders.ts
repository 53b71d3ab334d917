import { RecordStore, resultOf } from '../../core/record-store';
import type { CloudItem } from '../../host/sdk';

const folders = new RecordStore('quavelle-local-folders', 'roots', 'id');
const pathPrefix = 'local:';

/** A folder of this device that the user has given access to. */
export interface LocalFolderRoot {
  readonly id: string;
  readonly name: string;
  readonly handle: FileSystemDirectoryHandle;
}

/** A file or folder of this device, with the same properties as a stored one. */
export interface LocalItem extends CloudItem {
  readonly local: true;
  readonly handle?: FileSystemFileHandle;
}

type PickerOptions = { id: string; mode: 'read' };
type PermissionHandle = FileSystemDirectoryHandle & {
  queryPermission?(options: { mode: 'read' }): Promise<PermissionState>;
  requestPermission?(options: { mode: 'read' }): Promise<PermissionState>;
};

const picker = (
  globalThis as { showDirectoryPicker?(options: PickerOptions): Promise<FileSystemDirectoryHandle> }
).showDirectoryPicker;

/** Whether this browser supports access to folders of the device. */
export const localFoldersSupported = Boolean(picker && globalThis.indexedDB);

export function isLocalFolderPath(path: unknown): boolean {
  return typeof path === 'string' && path.startsWith(pathPrefix);
}

/** Parses a path: "local:", the root's id, and the names of nested folders. */
export function parseLocalFolderPath(path: string): { rootId: string; parts: string[] } {
  const [rootId = '', ...parts] = path.slice(pathPrefix.length).split('/').filter(Boolean);
  return { rootId, parts };
}

export function localFolderRootPath(id: string): string {
  return pathPrefix + id;
}

export function localFolderParentPath(path: string): string {
  const { rootId, parts } = parseLocalFolderPath(path);
  return [localFolderRootPath(rootId), ...parts.slice(0, -1)].join('/');
}

/** Shows a folder picker. Returns the existing root if the folder was added before. Null: cancelled. */
export async function addLocalFolder(): Promise<LocalFolderRoot | null> {
  let handle: FileSystemDirectoryHandle;
  try {
    handle = await picker!.call(globalThis, { id: 'quavelle-media', mode: 'read' });
  } catch (error) {
    if ((error as Error).name === 'AbortError') return null;
    throw error;
  }
  for (const root of await listLocalFolderRoots()) {
    if (await root.handle.isSameEntry(handle)) return root;
  }
  const random = Math.random().toString(36).slice(2, 6).padEnd(4, '0');
  const root = { id: `f${Date.now().toString(36)}${random}`, name: handle.name, handle };
  await folders.transaction('readwrite', (store) => resultOf(store.put(root)));
  return root;
}

export async function listLocalFolderRoots(): Promise<LocalFolderRoot[]> {
  if (!globalThis.indexedDB) return [];
  const roots = await folders
    .transaction('readonly', (store): Promise<LocalFolderRoot[]> => resultOf(store.getAll()))
    .catch(() => []);
  return roots.sort((a, b) => a.name.localeCompare(b.name, undefined, { sensitivity: 'base' }));
}

export async function removeLocalFolderRoot(id: string): Promise<void> {
  await folders.transaction('readwrite', (store) => resultOf(store.delete(id)));
}

/**
 * Checks the permission to read a folder. `request` asks the user if needed, which browsers only allow after a click.
 */
export async function localFolderPermission(
  handle: PermissionHandle,
  { request = false } = {},
): Promise<PermissionState> {
  try {
    const state = (await handle.queryPermission?.({ mode: 'read' })) ?? 'granted';
    if (state === 'granted' || !request) return state;
    return (await handle.requestPermission?.({ mode: 'read' })) ?? 'granted';
  } catch {
    return 'denied';
  }
}

export async function resolveLocalFolder(
  roots: readonly LocalFolderRoot[],
  path: string,
): Promise<FileSystemDirectoryHandle> {
  const { rootId, parts } = parseLocalFolderPath(path);
  let folder = roots.find(({ id }) => id === rootId)?.handle;
  if (!folder) throw new Error('This folder is no longer available.');
  for (const part of parts) folder = await folder.getDirectoryHandle(part);
  return folder;
}

/**
 * Lists a folder without hidden files. Sizes and times are 0 until `readLocalStats` has read them, which takes seconds
 * for thousands of files.
 */
export async function listLocalFolder(roots: readonly LocalFolderRoot[], path: string): Promise<LocalItem[]> {
  const folder = await resolveLocalFolder(roots, path);
  const entries = folder as unknown as AsyncIterable<[string, FileSystemHandle]>;
  const items: LocalItem[] = [];
  for await (const [name, handle] of entries) {
    if (name.startsWith('.')) continue;
    const file = handle.kind === 'file' ? { handle: handle as FileSystemFileHandle } : {};
    items.push({
      name,
      path: `${path}/${name}`,
      is_dir: handle.kind === 'directory',
      local: true,
      size: 0,
      modified: 0,
      ...file,
    });
  }
  return items;
}

/** Adds the size and modification time to each item. */
export function readLocalStats<Item extends Partial<LocalItem>>(items: readonly Item[]): Promise<Item[]> {
  return Promise.all(
    items.map(async (item) => {
      const file = await item.handle?.getFile().catch(() => null);
      return file ? { ...item, size: file.size, modified: file.lastModified } : item;
    }),
  );
}

export async function readLocalFile(roots: readonly LocalFolderRoot[], path: string): Promise<File> {
  const folder = await resolveLocalFolder(roots, localFolderParentPath(path));
  const handle = await folder.getFileHandle(parseLocalFolderPath(path).parts.at(-1)!);
  return handle.getFile();
}

/** Resolves dragged references to files. Skips those that no longer exist. */
export async function resolveDroppedItems(references: readonly Partial<LocalItem>[] = []): Promise<object[]> {
  const roots = await listLocalFolderRoots();
  const items = await Promise.all(
    references.map((reference) =>
      reference.local ? readLocalFile(roots, reference.path!).catch(() => null) : reference,
    ),
  );
  return items.filter((item) => item !== null);
}
