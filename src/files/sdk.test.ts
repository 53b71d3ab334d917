import { afterEach, expect, test } from 'vitest';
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

test('joins and splits paths without doubled or missing slashes', () => {
  expect([joinPath('/a/', 'b'), joinPath('/', 'x')]).toEqual(['/a/b', '/x']);
  expect(['/user', '/user/a', 'x'].map(cloudParentPath)).toEqual(['/', '/user', '/']);
});
