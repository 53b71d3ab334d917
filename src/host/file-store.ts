import { resultOf } from '../core/record-store';
import { hostFolder } from '../core/storage-place';
import { changeStore, type Database, readStore } from './database';
import { nameOf, normalizePath, numberedPath, parentPath, pathInside, pathWithAncestors } from './paths';
import type { CloudItem, FileToWrite, ReadOptions, StagedData, WriteOptions } from './sdk';
import { claimStaged, readStaged, removeStaged, stageData } from './staged-data';
import { codedError, texts, userCancelled } from './texts';

const mostNumberedNames = 1000;

/** A file or folder as the database keeps it, under its path. */
interface FileRow {
  path: string;
  name: string;
  uid: string;
  is_dir: boolean;
  size: number;
  created: number | string;
  modified: number | string;
  data?: Blob;
  /** In place of `data`: what they were staged as. */
  staged?: string;
}

type ExportToHost = (data: Blob, name: string, options?: WriteOptions) => Promise<unknown>;
type PathLike = string | Partial<CloudItem> | null;

/** Files and folders in this device's database, behind the operations that a cloud storage would offer. */
export class FileStore {
  readonly #database: Database;
  readonly #exportToHost: ExportToHost;

  constructor(database: Database, exportToHost: ExportToHost) {
    this.#database = database;
    this.#exportToHost = exportToHost;
  }

  readonly stat = async (path?: PathLike): Promise<CloudItem> => {
    const place = normalizePath(path);
    if (place === '/') return { path: '/', name: '', is_dir: true };
    return this.#toItem((await this.#row(place)) ?? notFound());
  };

  /** Makes the folder and those it lies in, as far as they are missing. */
  readonly mkdir = async (path: PathLike): Promise<CloudItem> => {
    const place = normalizePath(path);
    await changeStore(this.#database, 'files', async (store) => {
      for (const folder of pathWithAncestors(place)) {
        if (!(await resultOf(store.getKey(folder)))) store.put(makeFolderRow(folder), folder);
      }
    });
    return this.stat(place);
  };

  readonly write = async (path: PathLike, data: unknown, options: WriteOptions = {}): Promise<CloudItem> => {
    const [item] = await this.writeAll([{ path: normalizePath(path), data, options }]);
    return item;
  };

  readonly stage = (data: Blob): Promise<StagedData> => stageData(this.#database, data);

  /**
   * Writes files that belong together. All of them are there afterwards or, whatever ends the page, none. New data is staged
   * in earlier transactions: WebKit, killed as one ends, may have deleted the replaced data and not stored the new.
   */
  readonly writeAll = async (files: readonly FileToWrite[]): Promise<CloudItem[]> => {
    const contents = files.map(({ path, data, options = {} }) => ({
      place: normalizePath(path),
      content: isStaged(data) ? data : toBlob(data),
      options,
    }));
    for (const folder of new Set(contents.map(({ place }) => parentPath(place)))) await this.mkdir(folder);
    for (const { place, content, options } of contents)
      if (place.startsWith(`${hostFolder}/`))
        await this.#exportToHost(isStaged(content) ? await content.read() : content, nameOf(place), options);
    const own: StagedData[] = [];
    const stage = async (data: Blob) => {
      const staged = await this.stage(data);
      own.push(staged);
      return staged;
    };
    try {
      const staged: StagedData[] = [];
      for (const { content } of contents) staged.push(isStaged(content) ? content : await stage(content));
      const rows = await changeStore(this.#database, 'files', async (store) => {
        const written: FileRow[] = [];
        for (const [index, { place, options }] of contents.entries())
          written.push(await putFile(store, place, staged[index], options));
        return written;
      });
      return rows.map((row) => this.#toItem(row));
    } catch (error) {
      for (const data of own) data.discard().catch(() => {});
      throw error;
    }
  };

  /** The path itself, or with the first number that is free. */
  readonly freePath = async (path: PathLike): Promise<string> => {
    const place = normalizePath(path);
    let free = place;
    for (let number = 1; await this.#row(free); number++) free = numberedPath(place, number);
    return free;
  };

  readonly read = async (path: PathLike, { offset, byte_count }: ReadOptions = {}): Promise<Blob> => {
    const place = normalizePath(path);
    const transaction = await this.#database.begin('files', 'readonly');
    const store = transaction.objectStore('files');
    const row: FileRow = (await resultOf(store.get(place))) ?? notFound();
    const data = row.staged ? await readStaged(store, row.staged) : row.data;
    if (!data) notFound();
    if (offset === undefined && byte_count === undefined) return data;
    const start = offset ?? 0;
    return data.slice(start, start + (byte_count ?? data.size));
  };

  readonly readdir = async (path?: PathLike): Promise<CloudItem[]> => {
    const place = normalizePath(path);
    const rows = await readStore<FileRow[]>(this.#database, 'files', (store) => store.getAll(below(place)));
    return rows.filter((row) => parentPath(row.path) === place).map((row) => this.#toItem(row));
  };

  /** Asks the user first, and only about the first path. */
  readonly delete = async (path: PathLike, ...others: PathLike[]): Promise<boolean> => {
    const place = normalizePath(path);
    if (!confirm(texts.confirmDelete(place))) throw userCancelled();
    return place === '/' || this.discard(place, ...others);
  };

  /** Removes files and folders in one transaction, without asking: for copies that nobody made by hand. */
  readonly discard = async (...paths: PathLike[]): Promise<boolean> => {
    const places = paths.map(normalizePath);
    return changeStore(this.#database, 'files', async (store) => {
      for (const place of places) for (const row of await rowsIn(store, place)) removeRow(store, row);
      return true;
    });
  };

  /** Gives a file or folder another name or, where `name` is a path, another place. */
  readonly rename = async (path: PathLike, name: string): Promise<CloudItem> => {
    const place = normalizePath(path);
    const target = normalizePath(/[\\/]/.test(name) ? name : pathInside(parentPath(place), name));
    await changeStore(this.#database, 'files', async (store) => {
      if (await resultOf(store.getKey(target))) throw new Error(texts.nameTaken);
      const moved = await rowsIn(store, place);
      if (moved.length === 0) notFound();
      for (const row of moved) {
        const newPath = target + row.path.slice(place.length);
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

  #row(path: string): Promise<FileRow | undefined> {
    return readStore(this.#database, 'files', (store) => store.get(path));
  }

  #toItem({ data: _, staged: __, ...facts }: FileRow): CloudItem {
    const operations = { read: () => this.read(facts.path), toString: () => facts.path };
    return { ...facts, ...operations };
  }
}

/** Puts a file where it was asked for or, with `dedupeName`, under the next free name. */
async function putFile(
  store: IDBObjectStore,
  asked: string,
  content: StagedData,
  { dedupeName, overwrite, replaces = Number.POSITIVE_INFINITY }: WriteOptions,
): Promise<FileRow> {
  let path = asked;
  let existing: FileRow | undefined;
  for (let number = 1; (existing = await resultOf<FileRow | undefined>(store.get(path))); number++) {
    if (existing.is_dir) throw new Error(texts.isFolder);
    if (!dedupeName) break;
    if (number > mostNumberedNames) throw new Error(texts.tooManyNames);
    path = numberedPath(asked, number);
  }
  const stays = overwrite === false || Number(existing?.modified) > replaces;
  if (existing && stays) throw codedError(texts.fileExists, 'subject_already_exists');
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

/** A file or folder, and all that lies in it. */
async function rowsIn(store: IDBObjectStore, path: string): Promise<FileRow[]> {
  return [await resultOf(store.get(path)), ...(await resultOf(store.getAll(below(path))))].filter(Boolean);
}

function removeRow(store: IDBObjectStore, { path, staged }: FileRow): void {
  store.delete(path);
  if (staged) removeStaged(store, staged);
}

function isStaged(data: unknown): data is StagedData {
  return typeof (data as Partial<StagedData> | null)?.discard === 'function';
}

/** The keys of everything inside a folder: "0" is the character that follows "/". */
function below(path: string): IDBKeyRange {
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
