import { cancellation, nullIfCancelled } from '../command';
import { type Checkpoint, createCheckpoint } from '../yielder';
import { showDialog } from './dialog';
import { buildElement } from './element';
import './progress.css';
import { announce } from './toast';

export interface ProgressOptions {
  /**
   * Milliseconds before the dialog opens, for work that takes nothing from what happens meanwhile. Default: the page
   * waits from the start, or who undoes or closes at once would lose the work. Quick work shows no dialog either way.
   */
  delay?: number;
  /** What stands before the percentage, in place of the title. */
  detail?: string;
  /** For work that cannot tell how far it is. */
  indeterminate?: boolean;
  /** The Save key counts while the dialog shows, for work that the next Save waits for. */
  allowsSave?: boolean;
}

/**
 * Runs long work and shows how far it is once it takes a while. When the user cancels, the signal is aborted, and this
 * rejects with a cancellation however the work ends then. Work on the page itself runs with `runInSlices`.
 */
export async function runWithProgress<Result>(
  title: string,
  task: (signal: AbortSignal, onProgress: (fraction: number) => void) => Promise<Result>,
  { delay, detail = title, indeterminate = false, allowsSave = false }: ProgressOptions = {},
): Promise<Result> {
  const cancelling = new AbortController();
  const { signal } = cancelling;
  const bar = buildElement('progress', { max: 100, 'aria-label': title });
  const status = buildElement('span', indeterminate ? 'Working...' : '0%');
  if (!indeterminate) bar.value = 0;
  const report = (fraction: number) => {
    const percent = Math.round(100 * Math.min(1, Math.max(0, fraction || 0)));
    if (indeterminate || percent === bar.value) return;
    bar.value = percent;
    status.textContent = `${percent}%`;
  };
  // Browsers hand on keys before timers: on a busy page, those that were pressed in a hurry would come ahead of the dialog.
  const lock = buildElement('div.dialog-backdrop', buildElement('div.unseen-at-first'));
  if (delay === undefined) document.body.append(lock);
  let closeDialog = (_: unknown) => {};
  const openDialog = async () => {
    lock.remove();
    const answer = await showDialog({
      title,
      body(close) {
        closeDialog = close;
        const text = buildElement('p', buildElement('span.detail', detail), ' ', status);
        return buildElement('div.progress', { tabindex: -1 }, text, bar);
      },
      buttons: [{ label: 'Cancel', value: null }],
      className: `${delay === undefined ? 'unseen-at-first' : ''} ${allowsSave ? 'lets-save' : ''}`,
      initialFocus: '.progress',
      ignoresOutsideClicks: true,
    });
    if (answer === null) cancelling.abort(cancellation());
  };
  const timer = setTimeout(openDialog, delay);
  try {
    const result = await task(signal, report);
    if (!signal.aborted) return result;
  } catch (error) {
    if (!signal.aborted) throw error;
  } finally {
    clearTimeout(timer);
    lock.remove();
    closeDialog(true);
  }
  announce(`${title} cancelled`);
  throw cancellation();
}

/**
 * Runs long work on the page, which draws and answers between its steps. Nothing else reaches the document meanwhile.
 * Resolves to null when the user cancels.
 */
export function runInSlices<Result>(
  title: string,
  work: (checkpoint: Checkpoint) => Promise<Result>,
): Promise<Result | null> {
  const task = (signal: AbortSignal, onProgress: (fraction: number) => void) =>
    work(createCheckpoint(signal, onProgress));
  return nullIfCancelled(runWithProgress(title, task));
}
