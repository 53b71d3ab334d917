import { RecordStore, resultOf } from '../../core/record-store';
import { writeOriginFile } from '../origin/origin-files';
import { openDrafts } from './draft-file';

const records = new RecordStore('quavelle-storage-trial', 'files', 'name');
let copies: Promise<boolean> | undefined;

/**
 * Whether this browser's storage has a copy of what came there as a file of the page's own. In a private window of Chromium
 * it only remembers that file, and the data are lost with it. Tried once a page.
 */
export function storageCopies(): Promise<boolean> {
  copies ??= tryStorage().catch(() => false);
  return copies;
}

async function tryStorage(): Promise<boolean> {
  const name = `trial-${crypto.randomUUID()}`;
  const folder = await openDrafts();
  await writeOriginFile(folder, name, (file) => file.write('there'));
  const data = await (await folder.getFileHandle(name)).getFile();
  await records.transaction('readwrite', (store) => resultOf(store.put({ name, data })));
  await folder.removeEntry(name);
  const stored = await records.transaction('readwrite', async (store) => {
    const record = await resultOf<{ data: Blob }>(store.get(name));
    store.delete(name);
    return record;
  });
  return (await stored.data.text()) === 'there';
}
