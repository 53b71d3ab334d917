import { cancellation, isCancellation } from '../../core/command';
import { failureText } from '../../core/failure-text';
import { type ConcurrencyOptions, runConcurrently } from '../../core/run-concurrently';
import type { BatchItem } from './items';

/** The result of an item. */
export interface BatchResult {
  readonly output?: string;
  readonly message?: string;
  readonly skipped?: boolean;
}

export interface BatchControls {
  readonly signal: AbortSignal;
  /** From 0 to 1. */
  onProgress(fraction: number): void;
}

export interface BatchRunOptions extends ConcurrencyOptions<BatchItem> {
  /** Processes an item. */
  process(item: BatchItem, controls: BatchControls): Promise<BatchResult>;
  /** Receives the whole list after every change. Unchanged items stay the same objects. */
  onUpdate?(items: readonly BatchItem[]): void;
  /** The names of the exported files, in the order of the items. */
  names?: readonly string[];
}

export interface BatchOutcome {
  readonly items: readonly BatchItem[];
  readonly done: number;
  readonly failed: number;
  readonly cancelled: number;
}

const cancelled = { status: 'cancelled', message: 'Cancelled', progress: 0 } as const;

/**
 * Processes several items at a time. A failed item doesn't stop the others. A cancellation, by `signal` or thrown by
 * `process`, ends the run.
 */
export async function runBatch(
  items: readonly BatchItem[],
  { process, onUpdate, names = [], signal, ...options }: BatchRunOptions,
): Promise<BatchOutcome> {
  let list: readonly BatchItem[] = [];
  const publish = (changed: readonly BatchItem[]) => {
    list = changed;
    onUpdate?.(list);
  };
  const update = (index: number, change: Partial<BatchItem>) =>
    publish(list.with(index, { ...list[index], ...change }));
  const ownAbort = new AbortController();
  const runSignal = AbortSignal.any(signal ? [signal, ownAbort.signal] : [ownAbort.signal]);

  const processOne = async (_: BatchItem, index: number) => {
    update(index, { status: 'running', progress: 0 });
    const onProgress = (fraction: number) => {
      if (list[index].status !== 'running') return;
      update(index, { progress: Math.min(1, Math.max(0, Number(fraction) || 0)) });
    };
    try {
      const {
        skipped,
        message = '',
        output = list[index].output,
      } = await process(list[index], { signal: runSignal, onProgress });
      if (runSignal.aborted) throw cancellation();
      update(index, { status: skipped ? 'skipped' : 'done', progress: 1, message, output });
    } catch (error) {
      if (runSignal.aborted || isCancellation(error)) {
        update(index, cancelled);
        ownAbort.abort();
      } else {
        const message = failureText(error, 'Processing failed');
        update(index, { status: 'error', message, progress: 0 });
      }
    }
  };

  publish(
    items.map((item, i) => ({
      ...item,
      status: 'waiting',
      progress: 0,
      message: '',
      output: names[i] ?? '',
    })),
  );
  await runConcurrently(list, processOne, { ...options, signal: runSignal });
  publish(list.map((item) => (item.status === 'waiting' ? { ...item, ...cancelled } : item)));
  const count = (wanted: BatchItem['status']) => list.filter(({ status }) => status === wanted).length;
  return { items: list, done: count('done'), failed: count('error'), cancelled: count('cancelled') };
}
