import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { runInSlices, runWithProgress } from './progress';

const dialog = page.getByRole('dialog');
const cancelled = { name: 'AbortError', message: 'Cancelled' };

test('quick work shows no dialog', async () => {
  expect(await runWithProgress('Saving', async () => 'done')).toBe('done');
  await expect.element(dialog).not.toBeInTheDocument();
});

test('slow work shows its progress so far, and is aborted by Cancel', async () => {
  const work = runWithProgress(
    'Saving',
    (signal, onProgress) => {
      onProgress(0.42);
      return new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
    },
    { delay: 10 },
  );
  const outcome = expect(work).rejects.toMatchObject(cancelled);
  await expect.element(dialog).toHaveTextContent('Saving 42%');
  // A click outside, where the user has just worked, keeps the dialog open.
  document.querySelector<HTMLElement>('.dialog-backdrop')!.dispatchEvent(new PointerEvent('pointerdown'));
  document.querySelector<HTMLElement>('.dialog-backdrop')!.click();
  await expect.element(dialog).toBeVisible();
  await dialog.getByRole('button', { name: 'Cancel' }).click();
  await outcome;
});

test('the dialog takes no text that someone is typing', async () => {
  const field = document.body.appendChild(document.createElement('input'));
  field.focus();
  let finish = () => {};
  const work = runWithProgress('Saving', () => new Promise<void>((resolve) => (finish = resolve)), {
    delay: 50,
  });
  for (const key of 'room tone') {
    await userEvent.keyboard(key);
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  expect(field.value).toBe('room tone');
  await expect.element(dialog, { timeout: 5000 }).toBeVisible();
  finish();
  await work;
  field.remove();
});

test('work that succeeds after Cancel still counts as cancelled, and its dialog closes at once', async () => {
  let finish = (_: string) => {};
  const task = () => new Promise<string>((resolve) => (finish = resolve));
  const work = runWithProgress('Learning', task, { delay: 10, indeterminate: true });
  await expect.element(dialog).toHaveTextContent('Working...');
  await userEvent.keyboard('{Escape}');
  await expect.element(dialog).not.toBeInTheDocument();
  finish('done');
  await expect(work).rejects.toMatchObject(cancelled);
});

test('failed work closes its dialog and rejects with the error', async () => {
  const task = async () => {
    await expect.element(dialog).toBeVisible();
    throw new Error('The disk is full');
  };
  await expect(runWithProgress('Saving', task, { delay: 10 })).rejects.toThrow('The disk is full');
  await expect.element(dialog).not.toBeInTheDocument();
});

test('runInSlices blocks input from the start, keeps the page responsive, and resolves to null when cancelled', async () => {
  const typed: string[] = [];
  const listen = ({ key }: KeyboardEvent) => typed.push(key);
  addEventListener('keydown', listen);
  let cleanedUp = false;
  const work = runInSlices('Counting', async (checkpoint) => {
    try {
      for (let done = 0; ; done++) await checkpoint(done / 1e9);
    } finally {
      cleanedUp = true;
    }
  });
  await expect.poll(() => document.querySelector('.dialog')).not.toBeNull();
  await userEvent.keyboard('{Escape}');
  expect(await work).toBeNull();
  expect([cleanedUp, document.querySelector('.dialog'), typed]).toEqual([true, null, []]);
  removeEventListener('keydown', listen);
});
