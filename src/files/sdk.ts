import { nullIfCancelled } from '../core/command';
import { reportWrite } from '../core/free-storage';
import type { CloudItem, CloudUser, OmbrixSdk, PickedItem, StagedData, WriteOptions } from '../host/sdk';
import { releaseTempFile } from './export/temp-files';
import { toQuotaError } from './quota-error';

/** The program's own folder inside the user's home folder. */
export const appFolderName = 'Quavelle';

/** The storage of the host or the browser. Null: none. Every feature that stores files checks this first. */
export function ombrixSdk(): OmbrixSdk | null {
  return globalThis.ombrix ?? null;
}

/** "app": the host manages the account and the window. */
export function ombrixEnv(): string {
  return ombrixSdk()?.env ?? 'web';
}

export function canSignOut(): boolean {
  return ombrixEnv() !== 'app';
}

export function isCloudSignedIn(): boolean {
  try {
    return Boolean(ombrixSdk()?.auth.isSignedIn());
  } catch {
    return false;
  }
}

/** Returns whether the user is signed in afterwards. */
export async function signInToCloud(): Promise<boolean> {
  const sdk = ombrixSdk();
  if (!sdk) throw new Error('Ombrix is not available. Check your connection.');
  await sdk.auth.signIn();
  return isCloudSignedIn();
}

/** Signs the user in if needed. Returns whether that worked, and never throws. */
export async function ensureSignedIn(): Promise<boolean> {
  return isCloudSignedIn() || signInToCloud().catch(() => false);
}

export async function signOutOfCloud(): Promise<void> {
  if (canSignOut()) await ombrixSdk()?.auth.signOut();
}

export async function getCloudUser(): Promise<CloudUser | null> {
  return (await undefinedOnError(() => ombrixSdk()?.auth.getUser())) ?? null;
}

/** The URL of the user's profile picture. */
export async function getCloudProfilePicture(): Promise<string | null> {
  return (await undefinedOnError(() => ombrixSdk()?.auth.getProfilePicture?.())) ?? null;
}

/** Returns an empty list if the user cancels. */
export async function pickCloudFiles({
  multiple = true,
  accept,
}: {
  multiple?: boolean;
  accept?: string;
} = {}): Promise<PickedItem[]> {
  const { ui } = ombrixSdk() ?? {};
  if (!ui?.showOpenFilePicker) throw new Error('The Ombrix file picker is not available.');
  return toList(await nullIfCancelled(ui.showOpenFilePicker({ multiple, accept })));
}

/** Shows the storage's save dialog, and writes the data there. Null: cancelled. */
export async function saveWithCloudPicker(data: Blob, name: string): Promise<CloudItem | null> {
  const { ui } = ombrixSdk() ?? {};
  if (!ui?.showSaveFilePicker) throw new Error('The Ombrix save dialog is not available.');
  return (await nullIfCancelled(ui.showSaveFilePicker(data, name))) ?? null;
}

export interface SavePlace {
  readonly name: string;
  readonly path: string;
  /** Whether no file exists there. */
  readonly isFree?: boolean;
}

/**
 * Returns a path for a new file whose data follow later. If the storage shows its save dialog for that, it writes
 * `draft` there at once. Null: the user cancelled.
 */
export async function findSavePlace(name: string, draft: () => Blob): Promise<SavePlace | null> {
  const place = await ombrixSdk()?.ui.findSavePlace?.(name);
  return place ? { ...place, isFree: true } : saveWithCloudPicker(draft(), name);
}

/** Null: the user cancelled. */
export async function pickCloudFolder(): Promise<CloudItem | null> {
  const { ui } = ombrixSdk() ?? {};
  if (!ui?.showDirectoryPicker) throw new Error('The Ombrix folder picker is not available.');
  return toList(await nullIfCancelled(ui.showDirectoryPicker({ multiple: false })))[0] ?? null;
}

export function readCloudFile(path: string): Promise<Blob> {
  return ombrixSdk()!.fs.read(path);
}

/** The result is shorter at the end of the file. */
export function readCloudFileRange(path: string, offset: number, byteCount: number): Promise<Blob> {
  return ombrixSdk()!.fs.read(path, { offset, byte_count: byteCount });
}

/**
 * Writes or replaces a file, and creates missing folders. Deletes the temporary file of encoded `data`, so read it from
 * the storage afterwards.
 */
export async function writeCloudFile(
  path: string,
  data: Blob,
  options: WriteOptions = {},
): Promise<CloudItem> {
  const startedAt = performance.now();
  try {
    const writing = { overwrite: true, createMissingParents: true, ...options };
    const item = await ombrixSdk()!.fs.write(path, data, writing);
    reportWrite(data.size, startedAt);
    releaseTempFile(data);
    return item;
  } catch (error) {
    throw toQuotaError(error as Error, data.size);
  }
}

/** The future content of a file: a blob or, for `writeCloudFiles`, data staged in the storage. */
export type FileData = Blob | StagedData;

/** Stages the data of one of several files in the storage, if it supports that. Then `data` can't be read any more. */
export async function stageCloudData(data: Blob): Promise<FileData> {
  const { stage } = ombrixSdk()!.fs;
  if (!stage) return data;
  const startedAt = performance.now();
  try {
    const staged = await stage(data);
    reportWrite(data.size, startedAt);
    return staged;
  } catch (error) {
    throw toQuotaError(error as Error, data.size);
  } finally {
    releaseTempFile(data);
  }
}

/** Frees data that is no longer to be written. */
export function discardData(data: FileData): void {
  if (data instanceof Blob) releaseTempFile(data);
  else data.discard().catch(() => {});
}

/**
 * Writes files that belong together, atomically if the storage supports it: even if the page ends meanwhile, all of
 * them exist or none. Otherwise in order, so pass files that refer to others last.
 */
export async function writeCloudFiles(
  files: readonly { path: string; data: FileData; options?: WriteOptions }[],
): Promise<CloudItem[]> {
  const { writeAll } = ombrixSdk()!.fs;
  if (!writeAll) {
    const items: CloudItem[] = [];
    for (const { path, data } of files) items.push(await writeCloudFile(path, data as Blob));
    return items;
  }
  try {
    const items = await writeAll(files);
    for (const { data } of files) if (data instanceof Blob) releaseTempFile(data);
    return items;
  } catch (error) {
    const bytes = files.reduce((sum, { data }) => sum + data.size, 0);
    throw toQuotaError(error as Error, bytes);
  }
}

export function listCloudFolder(path: string): Promise<CloudItem[]> {
  return ombrixSdk()!.fs.readdir(path);
}

/** Rejects if the path doesn't exist. */
export function statCloudPath(path: string): Promise<CloudItem> {
  return ombrixSdk()!.fs.stat(path);
}

/** Whether an error means that the path doesn't exist, and not, for example, that the storage is offline. */
export function isNotFound(error: unknown): boolean {
  return (error as { code?: unknown }).code === 'subject_does_not_exist';
}

/** Whether a write has failed because another tab has just written the file. */
export function isWriteConflict(error: unknown): boolean {
  return (error as { code?: unknown }).code === 'subject_already_exists';
}

export async function cloudPathExists(path: string): Promise<boolean> {
  return (await undefinedOnError(() => statCloudPath(path))) !== undefined;
}

/**
 * Returns a number that increases with each write of the file. Undefined: no such file, or the storage has no versions.
 */
export async function storedVersion(path: string): Promise<number | undefined> {
  return versionOf(await undefinedOnError(() => statCloudPath(path)));
}

export function versionOf(item: CloudItem | undefined): number | undefined {
  return Number(item?.modified) || undefined;
}

/** A URL for media elements, which is valid for the given lifetime. */
export function getCloudReadUrl(path: string, lifetime = '2h'): Promise<string> {
  return ombrixSdk()!.fs.getReadURL(path, lifetime);
}

export async function cloudHomeFolder(): Promise<string> {
  const user = await getCloudUser();
  return user?.username ? `/${user.username}` : '~';
}

/** The default folder for exports. */
export async function appFolder(): Promise<string> {
  return `${await cloudHomeFolder()}/${appFolderName}`;
}

export function isFolderItem({ is_dir, isDir }: Partial<CloudItem>): boolean {
  return Boolean(is_dir ?? isDir);
}

export function cloudParentPath(path: string): string {
  return path.slice(0, Math.max(0, path.lastIndexOf('/'))) || '/';
}

export function joinPath(folder: string, name: string): string {
  return `${folder.replace(/\/+$/, '')}/${name}`;
}

async function undefinedOnError<Value>(ask: () => Promise<Value> | undefined): Promise<Value | undefined> {
  try {
    return await ask();
  } catch {
    return undefined;
  }
}

function toList<Item>(picked: Item | Item[] | null | undefined): Item[] {
  if (!picked) return [];
  return Array.isArray(picked) ? picked : [picked];
}
