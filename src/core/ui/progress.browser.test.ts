import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { runWithProgress } from './progress';

const dialog = () => document.querySelector('.dialog');

test('long work lets the page answer, and ends quietly when the user cancels', async () => {
  let cleanedUp = false;
  const work = runWithProgress('Counting', async (checkpoint) => {
    try {
      for (let done = 0; ; done++) await checkpoint(done / 1e9);
    } finally {
      cleanedUp = true;
    }
  });
  await expect.poll(dialog).not.toBeNull();
  await userEvent.keyboard('{Escape}');
  expect(await work).toBeNull();
  expect([cleanedUp, dialog()]).toEqual([true, null]);
});

test('work that fails closes its dialog and says why', async () => {
  const work = runWithProgress('Failing', () => Promise.reject(new Error('Out of memory')));
  await expect(work).rejects.toThrow('Out of memory');
  expect(dialog()).toBeNull();
});
