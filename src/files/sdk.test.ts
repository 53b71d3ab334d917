import { afterEach, expect, test, vi } from 'vitest';
import { isStorageFull, wasRecentlyFull } from '../core/free-storage';
import type { OmbrixSdk } from '../host/sdk';
import {
  appFolder,
  canSignOut,
  cloudParentPath,
  cloudPathExists,
  ensureSignedIn,
  joinPath,
  pickCloudFiles,
  pickCloudFolder,
  saveWithCloudPicker,
  signInToCloud,
  writeCloudFile,
} from './sdk';

afterEach(() => {
  globalThis.ombrix = undefined;
});

const provide = (sdk: object) => {
  globalThis.ombrix = sdk as OmbrixSdk;
};
const cancelled = async () => {
  throw new DOMException('Отменено', 'AbortError');
};
const take = { name: 'take.wav', path: '/take.wav' };

test('without a storage, queries return defaults and actions reject with a clear error', async () => {
  expect([await appFolder(), await cloudPathExists('/x'), await ensureSignedIn(), canSignOut()]).toEqual([
    '~/Quavelle',
    false,
    false,
    true,
  ]);
  await expect(signInToCloud()).rejects.toThrow('Ombrix is not available. Check your connection.');
  await expect(pickCloudFiles()).rejects.toThrow('The Ombrix file picker is not available.');
  await expect(saveWithCloudPicker(new Blob(), '')).rejects.toThrow(
    'The Ombrix save dialog is not available.',
  );
  await expect(pickCloudFolder()).rejects.toThrow('The Ombrix folder picker is not available.');
});

test.each([
  ['one item', async () => take, [take], take],
  ['a list', async () => [take, take], [take, take], take],
  ['a cancelled picker', cancelled, [], null],
  ['nothing', async () => undefined, [], null],
])('%s is what was picked', async (_, pick, files, folder) => {
  provide({ ui: { showOpenFilePicker: pick, showDirectoryPicker: pick, showSaveFilePicker: cancelled } });
  expect([await pickCloudFiles(), await pickCloudFolder()]).toEqual([files, folder]);
  expect(await saveWithCloudPicker(new Blob(), 'a')).toBeNull();
});

test('rejects if a picker fails, and not as if it was cancelled', async () => {
  provide({ ui: { showOpenFilePicker: () => Promise.reject(new Error('no room')) } });
  await expect(pickCloudFiles()).rejects.toThrow('no room');
});

test('a write to a full storage rejects with a readable message', async () => {
  const full = () => Promise.reject(new DOMException('', 'QuotaExceededError'));
  provide({ fs: { write: full } });
  const written = writeCloudFile('/a.wav', new Blob(['12345']));
  await expect(written).rejects.toThrow('The browser has no room for a file of 5 B.');
});

test('the storage counts as full until a later write of the same size succeeds', async () => {
  let finishEarlier = () => {};
  const earlier = new Promise<void>((resolve) => {
    finishEarlier = resolve;
  });
  const write = vi.fn().mockReturnValueOnce(earlier);
  write.mockRejectedValueOnce(new DOMException('', 'QuotaExceededError'));
  provide({ fs: { write } });
  const writeText = (text: string) => writeCloudFile('/a.wav', new Blob([text])).catch(() => {});
  const writing = writeText('12345');
  await writeText('12345');
  finishEarlier();
  await writing;
  const seen = [isStorageFull()];
  for (const text of ['1', '12345']) {
    await writeText(text);
    seen.push(isStorageFull());
  }
  expect(seen).toEqual([true, true, false]);
  // Downloads are still to be checked.
  expect(wasRecentlyFull()).toBe(true);
});

test('joins and splits paths without doubled or missing slashes', () => {
  expect([joinPath('/a/', 'b'), joinPath('/', 'x')]).toEqual(['/a/b', '/x']);
  expect(['/user', '/user/a', 'x'].map(cloudParentPath)).toEqual(['/', '/user', '/']);
});
