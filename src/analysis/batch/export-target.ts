import type { App } from '../../core/app';
import { downloadBlob } from '../../files/download';
import type { BatchExportSettings } from '../../files/export/batch-settings';
import { uniqueFileName } from '../../files/export/export-names';
import { writeZip, type ZipEntry } from '../../files/formats/zip';
import { requestPersistentStorage } from '../../files/persistent-storage';
import { reportStoredFile } from '../../files/replaced-files';
import {
  appFolder,
  ensureSignedIn,
  isNotFound,
  isWriteConflict,
  joinPath,
  ombrixSdk,
  statCloudPath,
  writeCloudFile,
} from '../../files/sdk';
import { maxExportBytes } from '../../host/host-export';

/** The destination for the files of a run. */
export interface ExportTarget {
  /** Null for downloads. */
  readonly dir: string | null;
  /** Resolves to the name of the written file, which may have got a number. */
  write(name: string, data: Blob): Promise<string>;
  /** Downloads the files, several as ZIP archives with that name. Can be called again after a failure. */
  finish(archiveName: string): Promise<void>;
}

/** The names that a run writes and the files that it reads, so that a target can avoid conflicts. */
export interface ExportPlan {
  /** The names of the exported files, in the order of the list. */
  readonly names: readonly string[];
  /** The paths of stored files that the run reads. They are never overwritten. */
  readonly sources: readonly (string | undefined)[];
}

/** Returns null if the storage is not available or the sign-in was cancelled. */
export async function openExportTarget(
  app: App,
  { location, dir, collision }: Pick<BatchExportSettings, 'location' | 'dir' | 'collision'>,
  plan: ExportPlan,
): Promise<ExportTarget | null> {
  if (location !== 'ombrix') return new DownloadTarget(plan);
  if (!ombrixSdk()) {
    app.notify('Ombrix is not available. Choose Download in Export Settings.', { error: true });
    return null;
  }
  if (!(await ensureSignedIn())) return null;
  requestPersistentStorage();
  return new FolderTarget(app, dir ?? (await appFolder()), collision === 'overwrite', plan);
}

/** Writes each finished file to a folder of the storage. */
class FolderTarget implements ExportTarget {
  readonly dir: string;
  readonly #app: App;
  readonly #replaces: boolean;
  readonly #sources: ReadonlySet<string>;
  /** Names that are reserved for other files of the run, in lower case. */
  readonly #taken: Set<string>;

  constructor(app: App, dir: string, replaces: boolean, { names, sources }: ExportPlan) {
    this.dir = dir;
    this.#app = app;
    this.#replaces = replaces;
    this.#sources = new Set(sources.map((path) => path?.toLowerCase() ?? ''));
    this.#taken = new Set(names.map((name) => name.toLowerCase()));
  }

  async write(name: string, data: Blob): Promise<string> {
    if (this.#replaces && !this.#isSource(name)) {
      await this.#store(name, data, true);
      return name;
    }
    for (let candidate = name; ; candidate = uniqueFileName(name, this.#taken)) {
      if (
        !this.#isSource(candidate) &&
        !(await this.#exists(candidate)) &&
        (await this.#store(candidate, data, false))
      ) {
        return candidate;
      }
    }
  }

  async finish(): Promise<void> {}

  #isSource(name: string): boolean {
    return this.#sources.has(joinPath(this.dir, name).toLowerCase());
  }

  /** Throws if the connection is lost, so that the name doesn't count as free. */
  async #exists(name: string): Promise<boolean> {
    try {
      await statCloudPath(joinPath(this.dir, name));
      return true;
    } catch (error) {
      if (isNotFound(error)) return false;
      throw error;
    }
  }

  /** Returns false if the name has been taken meanwhile. */
  async #store(name: string, data: Blob, overwrite: boolean): Promise<boolean> {
    const path = joinPath(this.dir, name);
    try {
      await writeCloudFile(path, data, { overwrite });
    } catch (error) {
      if (!overwrite && isWriteConflict(error)) return false;
      throw error;
    }
    reportStoredFile(this.#app, path, null);
    return true;
  }
}

/** ZIP archives have 32-bit sizes and offsets. The margin is for their headers. */
const maxArchiveBytes = 2 ** 32 - 2 ** 24;

/** Collects the files until the end of the run. Browsers move large blobs from memory to the disk. */
class DownloadTarget implements ExportTarget {
  readonly dir = null;
  readonly #order: readonly string[];
  #files: ZipEntry[] = [];
  /** The names of the downloaded archives, in lower case. */
  readonly #archives: string[] = [];

  constructor({ names }: ExportPlan) {
    this.#order = names;
  }

  async write(name: string, data: Blob): Promise<string> {
    this.#files.push({ name, data });
    return name;
  }

  async finish(archiveName: string): Promise<void> {
    const maxBytes = globalThis.FabrinHost ? maxExportBytes - 2 ** 20 : maxArchiveBytes;
    this.#files.sort((a, b) => this.#order.indexOf(a.name) - this.#order.indexOf(b.name));
    while (this.#files.length > 0) {
      const sizes = this.#files.map(({ data }) => data.size);
      const files = this.#files.slice(0, countFitting(sizes, maxBytes));
      if (files.length === 1) await downloadBlob(files[0].data, files[0].name);
      else {
        const name = uniqueFileName(archiveName, new Set(this.#archives));
        await downloadBlob(await writeZip(files), name);
        this.#archives.push(name.toLowerCase());
      }
      // If a later download fails, this one is not repeated.
      this.#files = this.#files.slice(files.length);
    }
  }
}

/** The number of leading files that fit into `maxBytes`, at least one. */
export function countFitting(sizes: readonly number[], maxBytes: number): number {
  let bytes = sizes[0];
  let count = 1;
  while (count < sizes.length && bytes + sizes[count] <= maxBytes) bytes += sizes[count++];
  return count;
}
