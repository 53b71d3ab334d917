import { nullIfCancelled } from '../core/command';
import { type ProgressOptions, runWithProgress } from '../core/ui/progress';

/**
 * Runs a task with a progress dialog. Resolves to null if the user cancels. A task that ignores the signal still runs
 * to its end.
 */
export function runFileTask<Result>(
  title: string,
  task: (report: (fraction: number) => void, signal: AbortSignal) => Promise<Result>,
  { delay = 250, ...options }: ProgressOptions = {},
): Promise<Result | null> {
  return nullIfCancelled(
    runWithProgress(title, (signal, report) => task(report, signal), { ...options, delay }),
  );
}
