import { afterEach, expect, test, vi } from 'vitest';
import { Thread } from '../../engine/threads/thread';
import { writeOriginFile } from './origin-files';
import { openOriginFolder } from './origin-folder';
import { openSyncAccess } from './sync-file';

afterEach(() => vi.restoreAllMocks());

test.each(['threads', 'the page alone'])(
  'replaces a file only once the new one is complete, written by %s',
  async (writer) => {
    if (writer !== 'threads') vi.spyOn(Thread.prototype, 'run').mockRejectedValue(new Error('Not supported'));
    const folder = await openOriginFolder('test-origin-files', 'inside');
    const read = async () => {
      const file = await (await folder.getFileHandle('copy.json')).getFile();
      return new Uint8Array(await file.arrayBuffer());
    };
    await writeOriginFile(folder, 'copy.json', (file) => file.write('an older and longer text'));
    const failing = writeOriginFile(folder, 'copy.json', async (file) => {
      await file.write('x');
      throw new Error('gone');
    });
    await expect(failing).rejects.toThrow('gone');
    expect(await read()).toEqual(new TextEncoder().encode('an older and longer text'));
    await writeOriginFile(folder, 'copy.json', async (file) => {
      await file.write(new Uint8Array([0, 1, 2, 3, 4]).subarray(1, 3));
      await file.write('ab');
      await file.write([new Float32Array([1, 3]), new Float32Array([2, 4])]);
    });
    const written = await read();
    expect(written.subarray(0, 4)).toEqual(new Uint8Array([1, 2, 97, 98]));
    expect(new Float32Array(written.slice(4).buffer)).toEqual(new Float32Array([1, 2, 3, 4]));
    const names: string[] = [];
    for await (const name of folder.keys()) names.push(name);
    expect(names).toEqual(['copy.json']);
  },
);

test('keeps a file that cannot be opened for writing, and leaves no empty new one', async () => {
  const folder = await openOriginFolder('test-thread-files');
  await writeOriginFile(folder, 'take.wav', (file) => file.write('sound'));
  // Fails here, since only threads can open synchronous handles.
  for (const name of ['take.wav', 'new.wav']) await expect(openSyncAccess(folder, name)).rejects.toThrow();
  const names: string[] = [];
  for await (const name of folder.keys()) names.push(name);
  expect(names).toEqual(['take.wav']);
});
