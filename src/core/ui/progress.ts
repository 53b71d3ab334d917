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

/**
 * Runs long work behind a dialog that shows how far it is. Resolves to null when the user cancels it. Work that
 * never has to pause is done without one.
 */
export async function runWithProgress<Result>(
  title: string,
  work: (checkpoint: Checkpoint) => Promise<Result>,
): Promise<Result | null> {
  let dialog: ProgressDialog | undefined;
  let sliceStart = performance.now();
  try {
    return await work(async (done) => {
      if (dialog?.cancelled) throw cancellation();
      if (performance.now() - sliceStart < sliceMs) return;
      dialog ??= new ProgressDialog(title);
      dialog.bar.value = done;
      await nextTask();
      sliceStart = performance.now();
    });
  } catch (error) {
    if (isCancellation(error)) return null;
    throw error;
  } finally {
    await dialog?.close();
  }
}

class ProgressDialog {
  readonly bar: HTMLProgressElement;
  cancelled = false;
  readonly #closed: Promise<void>;
  #finish!: (value: unknown) => void;

  constructor(title: string) {
    this.bar = buildElement('progress', { max: 1, value: 0, 'aria-label': title });
    this.#closed = showDialog({
      title,
      body: (close) => {
        this.#finish = close;
        return this.bar;
      },
      buttons: [{ label: 'Cancel', value: null }],
      className: 'progress-dialog',
    }).then((value) => {
      this.cancelled = value === null;
    });
  }

  close(): Promise<void> {
    this.#finish(true);
    return this.#closed;
  }
}
