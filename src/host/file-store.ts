import { resultOf } from '../core/record-store';
import { hostFolder } from '../core/storage-place';
import { changeStore, type Database, readStore } from './database';
import { nameOf, normalizePath, numberedPath, parentPath, pathInside, pathWithAncestors } from './paths';
import type { CloudItem, FileToWrite, ReadOptions, StagedData, WriteOptions } from './sdk';
import { claimStaged, readStaged, removeStaged, stageData } from './staged-data';
import { codedError, texts, userCancelled } from './texts';

const maxNumberedNames = 1000;

/** A stored file or folder. Its key is the path. */
interface FileRow {
  path: string;
  name: string;
  uid: string;
  is_dir: boolean;
  size: number;
  created: number | string;
  modified: number | string;
  data?: Blob;
  /** The name of the staged data. Rows of earlier versions have `data` instead. */
  staged?: string;
}

type ExportToHost = (data: Blob, name: string, options?: WriteOptions) => Promise<unknown>;
type PathLike = string | Partial<CloudItem> | null;

/** A file system in the browser's database, with the interface of a cloud storage. */
export class FileStore {
  readonly #database: Database;
  readonly #exportToHost: ExportToHost;

  constructor(database: Database, exportToHost: ExportToHost) {
    this.#database = database;
    this.#exportToHost = exportToHost;
  }

  readonly stat = async (path?: PathLike): Promise<CloudItem> => {
    const fullPath = normalizePath(path);
    if (fullPath === '/') return { path: '/', name: '', is_dir: true };
    return this.#toItem((await this.#readRow(fullPath)) ?? notFound());
  };

  /** Creates a folder and its missing parents. */
  readonly mkdir = async (path: PathLike): Promise<CloudItem> => {
    const fullPath = normalizePath(path);
    await changeStore(this.#database, 'files', async (store) => {
      for (const folder of pathWithAncestors(fullPath)) {
        if (!(await resultOf(store.getKey(folder)))) store.put(makeFolderRow(folder), folder);
      }
    });
    return this.stat(fullPath);
  };

  readonly write = async (path: PathLike, data: unknown, options: WriteOptions = {}): Promise<CloudItem> => {
    const [item] = await this.writeAll([{ path: normalizePath(path), data, options }]);
    return item;
  };

  readonly stage = (data: Blob): Promise<StagedData> => stageData(this.#database, data);

  /**
   * Writes several files atomically: all or none, even if the page ends. New data is staged in earlier transactions,
   * since WebKit, if killed at the end of a transaction, may have deleted the replaced data without storing the new.
   */
  readonly writeAll = async (files: readonly FileToWrite[]): Promise<CloudItem[]> => {
    const contents = files.map(({ path, data, options = {} }) => ({
      fullPath: normalizePath(path),
      content: isStaged(data) ? data : toBlob(data),
      options,
    }));
    for (const folder of new Set(contents.map(({ fullPath }) => parentPath(fullPath))))
      await this.mkdir(folder);
    for (const { fullPath, content, options } of contents)
      if (fullPath.startsWith(`${hostFolder}/`))
        await this.#exportToHost(
          isStaged(content) ? await content.read() : content,
          nameOf(fullPath),
          options,
        );
    const newlyStaged: StagedData[] = [];
    const stage = async (data: Blob) => {
      const staged = await this.stage(data);
      newlyStaged.push(staged);
      return staged;
    };
    try {
      const staged: StagedData[] = [];
      for (const { content } of contents) staged.push(isStaged(content) ? content : await stage(content));
      const rows = await changeStore(this.#database, 'files', async (store) => {
        const written: FileRow[] = [];
        for (const [index, { fullPath, options }] of contents.entries())
          written.push(await putFile(store, fullPath, staged[index], options));
        return written;
      });
      return rows.map((row) => this.#toItem(row));
    } catch (error) {
      for (const data of newlyStaged) data.discard().catch(() => {});
      throw error;
    }
  };

  /** Returns the path, with the first free number if it exists. */
  readonly freePath = async (path: PathLike): Promise<string> => {
    const fullPath = normalizePath(path);
    let free = fullPath;
    for (let number = 1; await this.#readRow(free); number++) free = numberedPath(fullPath, number);
    return free;
  };

  readonly read = async (path: PathLike, { offset, byte_count }: ReadOptions = {}): Promise<Blob> => {
    const fullPath = normalizePath(path);
    const transaction = await this.#database.begin('files', 'readonly');
    const store = transaction.objectStore('files');
    const row: FileRow = (await resultOf(store.get(fullPath))) ?? notFound();
    const data = row.staged ? await readStaged(store, row.staged) : row.data;
    if (!data) notFound();
    if (offset === undefined && byte_count === undefined) return data;
    const start = offset ?? 0;
    return data.slice(start, start + (byte_count ?? data.size));
  };

  readonly readdir = async (path?: PathLike): Promise<CloudItem[]> => {
    const fullPath = normalizePath(path);
    const rows = await readStore<FileRow[]>(this.#database, 'files', (store) =>
      store.getAll(descendantRange(fullPath)),
    );
    return rows.filter((row) => parentPath(row.path) === fullPath).map((row) => this.#toItem(row));
  };

  /** Asks for confirmation, which only names the first path. The others are its media, or the folder around it. */
  readonly delete = async (path: PathLike, ...others: PathLike[]): Promise<boolean> => {
    const fullPath = normalizePath(path);
    const hasMedia = others.some((other) => normalizePath(other) !== parentPath(fullPath));
    if (!confirm(texts.confirmDelete(fullPath, hasMedia))) throw userCancelled();
    return fullPath === '/' || this.discard(fullPath, ...others);
  };

  /** Deletes files and folders in one transaction without confirmation, for automatic copies. */
  readonly discard = async (...paths: PathLike[]): Promise<boolean> => {
    const fullPaths = paths.map(normalizePath);
    return changeStore(this.#database, 'files', async (store) => {
      for (const fullPath of fullPaths)
        for (const row of await readSubtree(store, fullPath)) removeRow(store, row);
      return true;
    });
  };

  /** Renames a file or folder. If `name` is a path, moves it there. */
  readonly rename = async (path: PathLike, name: string): Promise<CloudItem> => {
    const fullPath = normalizePath(path);
    const target = normalizePath(/[\\/]/.test(name) ? name : pathInside(parentPath(fullPath), name));
    await changeStore(this.#database, 'files', async (store) => {
      if (await resultOf(store.getKey(target))) throw new Error(texts.nameTaken);
      const moved = await readSubtree(store, fullPath);
      if (moved.length === 0) notFound();
      for (const row of moved) {
        const newPath = target + row.path.slice(fullPath.length);
        store.delete(row.path);
        store.put({ ...row, path: newPath, name: nameOf(newPath) }, newPath);
      }
    });
    return this.stat(target);
  };

  readonly copy = async (path: PathLike, target: PathLike): Promise<CloudItem> => {
    return this.write(target, await this.read(path));
  };

  readonly getReadURL = async (path: PathLike): Promise<string> => {
    return URL.createObjectURL(await this.read(path));
  };

  #readRow(path: string): Promise<FileRow | undefined> {
    return readStore(this.#database, 'files', (store) => store.get(path));
  }

  #toItem({ data: _, staged: __, ...facts }: FileRow): CloudItem {
    const operations = { read: () => this.read(facts.path), toString: () => facts.path };
    return { ...facts, ...operations };
  }
}

/** Writes the entry of a file. With `dedupeName`, uses the next free name. */
async function putFile(
  store: IDBObjectStore,
  requestedPath: string,
  content: StagedData,
  { dedupeName, overwrite, replaces = Number.POSITIVE_INFINITY }: WriteOptions,
): Promise<FileRow> {
  let path = requestedPath;
  let existing: FileRow | undefined;
  for (let number = 1; (existing = await resultOf<FileRow | undefined>(store.get(path))); number++) {
    if (existing.is_dir) throw new Error(texts.isFolder);
    if (!dedupeName) break;
    if (number > maxNumberedNames) throw new Error(texts.tooManyNames);
    path = numberedPath(requestedPath, number);
  }
  const isProtected = overwrite === false || Number(existing?.modified) > replaces;
  if (existing && isProtected) throw codedError(texts.fileExists, 'subject_already_exists');
  if (!(await claimStaged(store, content.name))) throw new Error(texts.writeAborted);
  if (existing?.staged) removeStaged(store, existing.staged);
  const now = Date.now();
  const row: FileRow = {
    path,
    name: nameOf(path),
    uid: existing?.uid ?? crypto.randomUUID(),
    is_dir: false,
    size: content.size,
    created: existing?.created ?? now,
    modified: Math.max(now, Number(existing?.modified ?? 0) + 1),
    staged: content.name,
  };
  store.put(row, path);
  return row;
}

function makeFolderRow(path: string): FileRow {
  const created = new Date().toISOString();
  const uid = crypto.randomUUID();
  return { path, name: nameOf(path), uid, is_dir: true, size: 0, created, modified: created };
}

/** Returns the rows of a file or folder and its descendants. */
async function readSubtree(store: IDBObjectStore, path: string): Promise<FileRow[]> {
  return [await resultOf(store.get(path)), ...(await resultOf(store.getAll(descendantRange(path))))].filter(
    Boolean,
  );
}

function removeRow(store: IDBObjectStore, { path, staged }: FileRow): void {
  store.delete(path);
  if (staged) removeStaged(store, staged);
}

function isStaged(data: unknown): data is StagedData {
  return typeof (data as Partial<StagedData> | null)?.discard === 'function';
}

/** The range of keys inside a folder: "0" is the character after "/". */
function descendantRange(path: string): IDBKeyRange {
  const folder = path === '/' ? '' : path;
  return IDBKeyRange.bound(`${folder}/`, `${folder}0`, false, true);
}

function toBlob(data: unknown): Blob {
  if (data instanceof Blob) return data;
  const isPlain = typeof data === 'string' || data instanceof ArrayBuffer || ArrayBuffer.isView(data);
  return new Blob([isPlain ? (data as BlobPart) : String(JSON.stringify(data))]);
}

function notFound(): never {
  throw codedError('File not found', 'subject_does_not_exist');
}
