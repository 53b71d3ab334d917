import { nullIfCancelled } from '../core/command';
import type { CloudItem, CloudUser, OmbrixSdk, PickedItem, StagedData, WriteOptions } from '../host/sdk';
import { dropDraft } from './export/drafts';
import { explainFailedWrite } from './no-room';

/** The program's own folder inside the user's home folder. */
export const appFolderName = 'Quavelle';

/** The storage that the page was given, or null. Every feature that keeps files there asks this first. */
export function ombrixSdk(): OmbrixSdk | null {
  return globalThis.ombrix ?? null;
}

/** "app" inside a host that manages the account and the window. */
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

/** Whether the user is signed in afterwards. */
export async function signInToCloud(): Promise<boolean> {
  const sdk = ombrixSdk();
  if (!sdk) throw new Error('Ombrix is not available. Check your connection.');
  await sdk.auth.signIn();
  return isCloudSignedIn();
}

/** For flows that end quietly when nobody signs in. */
export async function ensureSignedIn(): Promise<boolean> {
  return isCloudSignedIn() || signInToCloud().catch(() => false);
}

export async function signOutOfCloud(): Promise<void> {
  if (canSignOut()) await ombrixSdk()?.auth.signOut();
}

export async function getCloudUser(): Promise<CloudUser | null> {
  return (await attempt(() => ombrixSdk()?.auth.getUser())) ?? null;
}

/** The address of the user's picture. */
export async function getCloudProfilePicture(): Promise<string | null> {
  return (await attempt(() => ombrixSdk()?.auth.getProfilePicture?.())) ?? null;
}

/** An empty list when the user cancels. */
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

/** Lets the user choose a place and writes the data there. Null when the user cancels. */
export async function saveWithCloudPicker(data: Blob, name: string): Promise<CloudItem | null> {
  const { ui } = ombrixSdk() ?? {};
  if (!ui?.showSaveFilePicker) throw new Error('The Ombrix save dialog is not available.');
  return (await nullIfCancelled(ui.showSaveFilePicker(data, name))) ?? null;
}

export interface SavePlace {
  readonly name: string;
  readonly path: string;
  /** There is nothing yet. */
  readonly isFree?: boolean;
}

/**
 * A place for a new file whose data come later. Where the user is asked for it, the storage writes the first draft there
 * at once. Null when the user cancels.
 */
export async function findSavePlace(name: string, draft: () => Blob): Promise<SavePlace | null> {
  const place = await ombrixSdk()?.ui.findSavePlace?.(name);
  return place ? { ...place, isFree: true } : saveWithCloudPicker(draft(), name);
}

/** Null when the user cancels. */
export async function pickCloudFolder(): Promise<CloudItem | null> {
  const { ui } = ombrixSdk() ?? {};
  if (!ui?.showDirectoryPicker) throw new Error('The Ombrix folder picker is not available.');
  return toList(await nullIfCancelled(ui.showDirectoryPicker({ multiple: false })))[0] ?? null;
}

export function readCloudFile(path: string): Promise<Blob> {
  return ombrixSdk()!.fs.read(path);
}

/** Shorter than asked at the end of the file. */
export function readCloudFileRange(path: string, offset: number, byteCount: number): Promise<Blob> {
  return ombrixSdk()!.fs.read(path, { offset, byte_count: byteCount });
}

/**
 * Replaces the file when there is one, and makes the folders it needs. What was encoded for it can be read from there alone
 * afterwards.
 */
export async function writeCloudFile(
  path: string,
  data: Blob,
  options: WriteOptions = {},
): Promise<CloudItem> {
  try {
    const writing = { overwrite: true, createMissingParents: true, ...options };
    const item = await ombrixSdk()!.fs.write(path, data, writing);
    dropDraft(data);
    return item;
  } catch (error) {
    throw explainFailedWrite(error as Error, data.size);
  }
}

/** What a file will hold, in the page or, for `writeCloudFiles`, in the storage. */
export type FileData = Blob | StagedData;

/** Has the storage take what one of several files will hold, where it can. It then can be read from there alone. */
export async function stageCloudData(data: Blob): Promise<FileData> {
  const { stage } = ombrixSdk()!.fs;
  if (!stage) return data;
  try {
    return await stage(data);
  } catch (error) {
    throw explainFailedWrite(error as Error, data.size);
  } finally {
    dropDraft(data);
  }
}

/** Frees the room of data that no file gets. */
export function dropData(data: FileData): void {
  if (data instanceof Blob) dropDraft(data);
  else data.discard().catch(() => {});
}

/**
 * Writes files that belong together. In this browser's storage, all are there afterwards or, whatever ends the page, none.
 * Others get one after the other, so what names the rest comes last.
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
    for (const { data } of files) if (data instanceof Blob) dropDraft(data);
    return items;
  } catch (error) {
    const bytes = files.reduce((sum, { data }) => sum + data.size, 0);
    throw explainFailedWrite(error as Error, bytes);
  }
}

export function listCloudFolder(path: string): Promise<CloudItem[]> {
  return ombrixSdk()!.fs.readdir(path);
}

/** Fails when nothing is there. */
export function statCloudPath(path: string): Promise<CloudItem> {
  return ombrixSdk()!.fs.stat(path);
}

/** Whether the storage says that nothing is there, and not that it could not tell. */
export function isNotThere(error: unknown): boolean {
  return (error as { code?: unknown }).code === 'subject_does_not_exist';
}

/** Whether a write has failed because of what is there, such as what another tab has just written. */
export function isTaken(error: unknown): boolean {
  return (error as { code?: unknown }).code === 'subject_already_exists';
}

export async function cloudPathExists(path: string): Promise<boolean> {
  return (await attempt(() => statCloudPath(path))) !== undefined;
}

/** A number that grows whenever the file is written. Undefined where the storage has none, or no such file. */
export async function storedVersion(path: string): Promise<number | undefined> {
  return versionOf(await attempt(() => statCloudPath(path)));
}

export function versionOf(item: CloudItem | undefined): number | undefined {
  return Number(item?.modified) || undefined;
}

/** An address that a media element can play for that long. */
export function getCloudReadUrl(path: string, lifetime = '2h'): Promise<string> {
  return ombrixSdk()!.fs.getReadURL(path, lifetime);
}

export async function cloudHomeFolder(): Promise<string> {
  const user = await getCloudUser();
  return user?.username ? `/${user.username}` : '~';
}

/** Where exports go unless the user chooses another folder. */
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

async function attempt<Value>(ask: () => Promise<Value> | undefined): Promise<Value | undefined> {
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
