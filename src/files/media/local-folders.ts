import { RecordStore, resultOf } from '../../core/record-store';
import type { CloudItem } from '../../host/sdk';

const folders = new RecordStore('quavelle-local-folders', 'roots', 'id');
const pathStart = 'local:';

/** A folder of this device that the user has let the program read. */
export interface LocalFolderRoot {
  readonly id: string;
  readonly name: string;
  readonly handle: FileSystemDirectoryHandle;
}

/** A file or folder below a root, in the shape of a stored one. */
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

/** Whether this browser lets the program read folders of the device. */
export const localFoldersSupported = Boolean(picker && globalThis.indexedDB);

export function isLocalFolderPath(path: unknown): boolean {
  return typeof path === 'string' && path.startsWith(pathStart);
}

/** "local:", the root's id, and the names of the folders below it. */
export function parseLocalFolderPath(path: string): { rootId: string; parts: string[] } {
  const [rootId = '', ...parts] = path.slice(pathStart.length).split('/').filter(Boolean);
  return { rootId, parts };
}

export function localFolderRootPath(id: string): string {
  return pathStart + id;
}

export function localFolderParentPath(path: string): string {
  const { rootId, parts } = parseLocalFolderPath(path);
  return [localFolderRootPath(rootId), ...parts.slice(0, -1)].join('/');
}

/** Lets the user choose a folder. Null when the user cancels; the one that is there when it was chosen before. */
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

/** Whether the folder may be read. Browsers ask the user on request only, and only after a click. */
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
 * What the folder holds, without what the system hides. Sizes and times are 0 until `readLocalFacts` brings them: with
 * thousands of files that takes seconds.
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

/** The items with the size of each file and the time of its last change. */
export function readLocalFacts<Item extends Partial<LocalItem>>(items: readonly Item[]): Promise<Item[]> {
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

/** The files behind references that were dragged. Those that are gone are left out. */
export async function resolveDroppedItems(references: readonly Partial<LocalItem>[] = []): Promise<object[]> {
  const roots = await listLocalFolderRoots();
  const items = await Promise.all(
    references.map((reference) =>
      reference.local ? readLocalFile(roots, reference.path!).catch(() => null) : reference,
    ),
  );
  return items.filter((item) => item !== null);
}
