import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { cancellation } from '../core/command';
import { runFileTask } from './file-task';

const dialog = page.getByRole('dialog');

test('quick work shows no dialog', async () => {
  expect(await runFileTask('Saving', async () => 'done')).toBe('done');
  await expect.element(dialog).not.toBeInTheDocument();
});

test('slow work shows how far it has come already, and ends when it is cancelled', async () => {
  const work = runFileTask(
    'Saving',
    (report, signal) => {
      report(0.42);
      return new Promise((_, reject) => signal.addEventListener('abort', () => reject(cancellation())));
    },
    { delay: 10 },
  );
  await expect.element(dialog).toHaveTextContent('Saving 42%');
  await dialog.getByRole('button', { name: 'Cancel' }).click();
  expect(await work).toBeNull();
});

test('work that fails closes its dialog and says why', async () => {
  const work = runFileTask(
    'Saving',
    async () => {
      await expect.element(dialog).toBeVisible();
      throw new Error('The disk is full');
    },
    { delay: 10 },
  );
  await expect(work).rejects.toThrow('The disk is full');
  await expect.element(dialog).not.toBeInTheDocument();
});
