import { nullIfCancelled } from '../core/command';
import { type ProgressOptions, runWithProgress } from '../core/ui/progress';

/**
 * Runs work with files behind the progress dialog. Resolves to null when the user has cancelled it. Work that does not
 * heed the signal runs to its end.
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
