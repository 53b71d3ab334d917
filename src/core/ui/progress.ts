import { cancellation, isCancellation } from '../command';
import { nextTask } from '../pacing';
import { showDialog } from './dialog';
import { buildElement } from './element';
import './progress.css';

/**
 * What long work calls between its slices, with the share that is done: it shows that, lets the page draw
 * and answer, and fails once the user has cancelled.
 */
export type Checkpoint = (done: number) => void | Promise<void>;

const sliceMs = 12;

/** Runs long work behind a dialog that shows how far it is. Resolves to null when the user cancels it. */
export async function runWithProgress<Result>(
  title: string,
  work: (checkpoint: Checkpoint) => Promise<Result>,
): Promise<Result | null> {
  const bar = buildElement('progress', { max: 1, value: 0, 'aria-label': title });
  let finish: (value: unknown) => void;
  let cancelled = false;
  const dialog = showDialog({
    title,
    body(close) {
      finish = close;
      return bar;
    },
    buttons: [{ label: 'Cancel', value: null }],
    className: 'progress-dialog',
  }).then((value) => {
    cancelled = value === null;
  });
  let sliceStart = performance.now();
  try {
    return await work(async (done) => {
      if (cancelled) throw cancellation();
      if (performance.now() - sliceStart < sliceMs) return;
      bar.value = done;
      await nextTask();
      sliceStart = performance.now();
    });
  } catch (error) {
    if (isCancellation(error)) return null;
    throw error;
  } finally {
    finish!(true);
    await dialog;
  }
}
