import { expect, test, vi } from 'vitest';
import { readBytes, readWindows } from './bytes';

test('reads a part of a file although the browser has no space for a copy of it', async () => {
  const bytes = Uint8Array.from({ length: 100 }, (_, i) => i);
  const file = new Blob([bytes]);
  vi.spyOn(file, 'slice').mockImplementation((start, end) => {
    const part = new Blob([bytes.slice(start, end)]);
    const arrayBuffer = () => Promise.reject(new DOMException('', 'NotReadableError'));
    return Object.assign(part, { arrayBuffer, slice: () => part });
  });
  expect([...(await readBytes(file, 97, 120))]).toEqual([97, 98, 99]);
  const windows: number[][] = [];
  for await (const window of readWindows(file, 2, 7, 3)) windows.push([...window]);
  expect(windows).toEqual([
    [2, 3, 4],
    [5, 6],
  ]);
});
