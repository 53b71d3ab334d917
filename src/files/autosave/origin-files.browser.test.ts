import { afterEach, expect, test } from 'vitest';
import { writeOriginFile } from './origin-files';
import { openOriginFolder } from './origin-folder';

const { prototype } = FileSystemFileHandle;
const streaming = Object.getOwnPropertyDescriptor(prototype, 'createWritable')!;

afterEach(() => {
  Object.defineProperty(prototype, 'createWritable', streaming);
});

test.each(['streams', 'threads alone write'])(
  'a file is the old one until the new one is whole, where %s',
  async (way) => {
    if (way !== 'streams') Reflect.deleteProperty(prototype, 'createWritable');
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
      await file.write(new Blob(['ab']));
    });
    expect(await read()).toEqual(new Uint8Array([1, 2, 97, 98]));
    const names: string[] = [];
    for await (const name of folder.keys()) names.push(name);
    expect(names).toEqual(['copy.json']);
  },
);
