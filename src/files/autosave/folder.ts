import type { AutosaveRecord } from './record';

/** The folder of the copies, as the page and the thread that writes a take both see it. */
export async function openFolder(): Promise<FileSystemDirectoryHandle> {
  const root = await navigator.storage.getDirectory();
  return root.getDirectoryHandle('quavelle-autosave', { create: true });
}

/** Until the new file is closed, the old one of that name stands. */
export async function writeFile(
  name: string,
  fill: (file: FileSystemWritableFileStream) => Promise<void>,
): Promise<void> {
  const handle = await (await openFolder()).getFileHandle(name, { create: true });
  const file = await handle.createWritable();
  try {
    await fill(file);
    await file.close();
  } catch (error) {
    await file.abort().catch(() => {});
    throw error;
  }
}

export function writeRecord(record: AutosaveRecord): Promise<void> {
  return writeFile(`${record.key}.json`, (file) => file.write(JSON.stringify(record)));
}
