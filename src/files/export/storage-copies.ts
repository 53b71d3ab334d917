import { RecordStore, resultOf } from '../../core/record-store';
import { writeOriginFile } from '../origin/origin-files';
import { openTempFolder } from './temp-file-writer';

const records = new RecordStore('quavelle-storage-trial', 'files', 'name');
let copies: Promise<boolean> | undefined;

/**
 * Whether this browser's storage copies a file that the page got from the origin private file system. In private
 * windows, Chromium only stores a reference, and the data is lost with the original. Tested once per page.
 */
export function storageCopiesFiles(): Promise<boolean> {
  copies ??= testStorage().catch(() => false);
  return copies;
}

async function testStorage(): Promise<boolean> {
  const name = `trial-${crypto.randomUUID()}`;
  const folder = await openTempFolder();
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
