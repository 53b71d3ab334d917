import { cancellation, nullIfCancelled } from '../command';
import { type Checkpoint, createCheckpoint } from '../yielder';
import { showDialog } from './dialog';
import { buildElement } from './element';
import './progress.css';
import { announce } from './toast';
import { typingPause } from './typing-pause';

export interface ProgressOptions {
  /**
   * The delay in milliseconds before the dialog opens. The page stays usable until then. Default: it is blocked at
   * once, since an edit or an undo would make the result useless. Short work shows no dialog in either case.
   */
  delay?: number;
  /** The text before the percentage. Default: the title. */
  detail?: string;
  /** Whether the work reports no progress. */
  indeterminate?: boolean;
  /** Whether the shortcut for Save works while the dialog is open, for work that the save waits for. */
  allowsSave?: boolean;
}

/**
 * Runs long work with a progress dialog, which appears after a delay. If the user cancels, the signal is aborted, and
 * this rejects with a cancellation even if the work still succeeds. For work on the main thread, use `runInSlices`.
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
  // Browsers deliver key events before timers. On a busy page, keys pressed meanwhile would be handled before the
  // dialog opens.
  const inputBlocker = buildElement('div.dialog-backdrop', buildElement('div.unseen-at-first'));
  if (delay === undefined) document.body.append(inputBlocker);
  let closeDialog = (_: unknown) => {};
  const openDialog = async () => {
    inputBlocker.remove();
    const answer = await showDialog({
      title,
      body(close) {
        closeDialog = close;
        const text = buildElement('p', buildElement('span.detail', detail), ' ', status);
        return buildElement('div.progress', { tabindex: -1 }, text, bar);
      },
      buttons: [{ label: 'Cancel', value: null }],
      className: `${delay === undefined ? 'unseen-at-first' : ''} ${allowsSave ? 'allows-save' : ''}`,
      initialFocus: '.progress',
      ignoresOutsideClicks: true,
    });
    if (answer === null) cancelling.abort(cancellation());
  };
  let isDone = false;
  const openAfterTyping = async () => {
    await typingPause();
    if (!isDone) await openDialog();
  };
  const timer = setTimeout(delay === undefined ? openDialog : openAfterTyping, delay);
  try {
    const result = await task(signal, report);
    if (!signal.aborted) return result;
  } catch (error) {
    if (!signal.aborted) throw error;
  } finally {
    isDone = true;
    clearTimeout(timer);
    inputBlocker.remove();
    closeDialog(true);
  }
  announce(`${title} cancelled`);
  throw cancellation();
}

/**
 * Runs long work on the main thread in time slices, between which the page stays responsive. The progress dialog blocks
 * all other input. Resolves to null if the user cancels.
 */
export function runInSlices<Result>(
  title: string,
  work: (checkpoint: Checkpoint) => Promise<Result>,
): Promise<Result | null> {
  const task = (signal: AbortSignal, onProgress: (fraction: number) => void) =>
    work(createCheckpoint(signal, onProgress));
  return nullIfCancelled(runWithProgress(title, task));
}
