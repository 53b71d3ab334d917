import { isCancellation } from '../core/command';
import { showDialog } from '../core/ui/dialog';
import { buildElement } from '../core/ui/element';
import './file-task.css';

export interface FileTaskOptions {
  /** Milliseconds before the dialog shows, so that quick work shows none. */
  delay?: number;
  /** What stands before the percentage, in place of the title. */
  detail?: string;
}

/**
 * Runs work that goes on elsewhere, in a worker or in the storage, and shows how far it is once it takes a while.
 * Resolves to null when the user has cancelled it. Work that does not heed the signal runs to its end.
 */
export async function runFileTask<Result>(
  title: string,
  task: (report: (fraction: number) => void, signal: AbortSignal) => Promise<Result>,
  { delay = 250, detail = title }: FileTaskOptions = {},
): Promise<Result | null> {
  const cancellation = new AbortController();
  const bar = buildElement('progress', { max: 100, value: 0, 'aria-label': title });
  const percentage = buildElement('span');
  const report = (fraction: number) => {
    bar.value = Math.round(100 * Math.min(1, Math.max(0, fraction)));
    percentage.textContent = `${bar.value}%`;
  };
  report(0);
  let closeDialog = (_: unknown) => {};
  const timer = setTimeout(async () => {
    const answer = await showDialog({
      title,
      body(close) {
        closeDialog = close;
        const text = buildElement('p', buildElement('span.detail', detail), ' ', percentage);
        return buildElement('div.file-task', { tabindex: -1 }, text, bar);
      },
      buttons: [{ label: 'Cancel', value: null }],
      initialFocus: '.file-task',
    });
    if (answer === null) cancellation.abort();
  }, delay);
  try {
    return await task(report, cancellation.signal);
  } catch (error) {
    if (isCancellation(error) || cancellation.signal.aborted) return null;
    throw error;
  } finally {
    clearTimeout(timer);
    closeDialog(true);
  }
}
