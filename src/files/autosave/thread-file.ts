/** What can be written into a file as it is. */
export type OriginPart = string | Blob | ArrayBufferView<ArrayBuffer>;

/** A file that takes the place of the one of its name when it is closed. */
export interface NewFile {
  /** Adds to its end. */
  write(part: OriginPart): Promise<void>;
  close(): Promise<void>;
  abort(): Promise<void>;
}

/** A file that a thread writes in place. The page's types know nothing of it. */
export interface ThreadFile {
  /** Returns how many of the bytes there was room for. */
  write(bytes: Uint8Array, options: { at: number }): number;
  truncate(length: number): void;
  /** Has all of it on the disk when it returns. */
  flush(): void;
  close(): void;
}

interface ThreadFileHandle extends FileSystemFileHandle {
  createSyncAccessHandle(): Promise<ThreadFile>;
  move(folder: FileSystemDirectoryHandle, name: string): Promise<void>;
}

/** A Blob is read in parts of this size. */
const partBytes = 2 ** 22;

/** While it is open, nobody else can write or remove it. */
export async function openThreadFile(folder: FileSystemDirectoryHandle, name: string): Promise<ThreadFile> {
  return (await openHandle(folder, name)).createSyncAccessHandle();
}

export function writeWhole(file: ThreadFile, bytes: Uint8Array, at: number): void {
  if (file.write(bytes, { at }) < bytes.length) throw new Error('The disk is full.');
}

/** Writes a file beside the old one and moves it there once it is whole. */
export async function replaceInThread(folder: FileSystemDirectoryHandle, name: string): Promise<NewFile> {
  const newName = `${name}.new`;
  const file = await openThreadFile(folder, newName);
  file.truncate(0);
  let at = 0;
  return {
    async write(part) {
      const data = new Blob([part]);
      for (let start = 0; start < data.size; start += partBytes) {
        const bytes = new Uint8Array(await data.slice(start, start + partBytes).arrayBuffer());
        writeWhole(file, bytes, at);
        at += bytes.length;
      }
    },
    async close() {
      file.flush();
      file.close();
      await (await openHandle(folder, newName)).move(folder, name);
    },
    async abort() {
      file.close();
      await folder.removeEntry(newName);
    },
  };
}

async function openHandle(folder: FileSystemDirectoryHandle, name: string): Promise<ThreadFileHandle> {
  return (await folder.getFileHandle(name, { create: true })) as ThreadFileHandle;
}
