import { writeOriginFile } from './origin-files';
import { openOriginFolder } from './origin-folder';
import type { AutosaveRecord } from './record';

/** The folder of the copies, which the page shares with the thread that writes a take. */
export const openFolder = () => openOriginFolder('quavelle-autosave');

export async function writeFile(name: string, fill: Parameters<typeof writeOriginFile>[2]): Promise<void> {
  await writeOriginFile(await openFolder(), name, fill);
}

export function writeRecord(record: AutosaveRecord): Promise<void> {
  return writeFile(`${record.key}.json`, (file) => file.write(JSON.stringify(record)));
}
