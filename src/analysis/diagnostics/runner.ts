import { cancellation } from '../../core/command';
import { runConcurrently } from '../../core/run-concurrently';
import { compileDspModule, type DspModule, loadDsp } from '../../engine/dsp';
import { ArrayPool } from '../../engine/threads/array-pool';
import { Thread } from '../../engine/threads/thread';
import { transfer } from '../../engine/threads/thread-protocol';
import type { DiagnosticsProtocol } from './messages';
import { type DiagnosticsOp, type OpArguments, type OpResult, runOp } from './ops';

/** Runs the operations of a scan or a repair. Must be closed after use. */
export interface DiagnosticsRunner {
  /** The number of concurrent requests that keeps all threads busy. */
  readonly concurrency: number;
  /** Returns an array for the samples of a request, with undefined contents. */
  takeArray(length: number): Float32Array<ArrayBuffer>;
  /** Runs an operation. Its samples are transferred, so the caller can't use them any more. */
  run<Op extends DiagnosticsOp>(op: Op, args: OpArguments<Op>): Promise<OpResult<Op>>;
  /** Runs an operation several times in one request, since each request has an overhead. */
  runAll<Op extends DiagnosticsOp>(op: Op, calls: readonly OpArguments<Op>[]): Promise<OpResult<Op>[]>;
  /** Ends the threads, and cancels pending requests. */
  close(): void;
}

/** Starts a runner with a thread for each processor but one, which is left for the page and the audio. */
export async function openDiagnosticsRunner(): Promise<DiagnosticsRunner> {
  if (typeof Worker === 'undefined') return runOnPage(await loadDsp());
  const module = await compileDspModule();
  // Lazily loaded, to keep it out of the page's first script.
  const { default: DiagnosticsWorker } = await import('./worker?worker&inline');
  const threads = Math.max(1, (navigator.hardwareConcurrency || 4) - 1);
  return new ThreadedRunner(module, () => new DiagnosticsWorker(), threads);
}

/** A runner for environments without workers. */
export function runOnPage(dsp: DspModule): DiagnosticsRunner {
  return {
    concurrency: 1,
    takeArray: (length) => new Float32Array(length),
    run: async (op, args) => runOp(dsp, op, args),
    runAll: async (op, calls) => calls.map((args) => runOp(dsp, op, args)),
    close() {},
  };
}

interface PoolThread {
  readonly thread: Thread<DiagnosticsProtocol>;
  /** Whether it has the DSP module. */
  hasModule: boolean;
}

class ThreadedRunner implements DiagnosticsRunner {
  /** Two requests per thread, so that the next one is always queued. */
  readonly concurrency: number;
  readonly #module: WebAssembly.Module;
  readonly #threads: PoolThread[];
  readonly #arrays: ArrayPool;
  #closed = false;

  constructor(module: WebAssembly.Module, startWorker: () => Worker, threads: number) {
    this.concurrency = 2 * threads;
    this.#arrays = new ArrayPool(this.concurrency);
    this.#module = module;
    this.#threads = Array.from({ length: threads }, () => ({
      thread: new Thread(startWorker),
      hasModule: false,
    }));
  }

  takeArray(length: number): Float32Array<ArrayBuffer> {
    return this.#arrays.take(length);
  }

  async run<Op extends DiagnosticsOp>(op: Op, args: OpArguments<Op>): Promise<OpResult<Op>> {
    const [result] = await this.runAll(op, [args]);
    return result;
  }

  async runAll<Op extends DiagnosticsOp>(op: Op, calls: readonly OpArguments<Op>[]): Promise<OpResult<Op>[]> {
    if (this.#closed) throw cancellation();
    const leastBusy = this.#threads.reduce((least, each) =>
      each.thread.jobs < least.thread.jobs ? each : least,
    );
    const request = { op, calls, module: leastBusy.hasModule ? null : this.#module };
    leastBusy.hasModule = true;
    try {
      const samples = calls.map((args) => args.samples);
      const results = await leastBusy.thread.run(transfer(request, samples), {
        failure: 'Diagnostics failed',
        onPart: (used) => void this.#arrays.put(used),
      });
      return results as OpResult<Op>[];
    } catch (error) {
      // After a crash, the new worker doesn't have the module yet.
      leastBusy.hasModule = false;
      throw error;
    }
  }

  close(): void {
    this.#closed = true;
    for (const { thread } of this.#threads) thread.end();
  }
}

export interface DiagnosticsJob {
  /** An open runner to use. It stays open. */
  readonly runner?: DiagnosticsRunner;
  /** Aborting ends the runner at once. */
  readonly signal?: AbortSignal;
  onProgress?(fraction: number): void;
}

/** Calls `work` with the given runner, or with a new one that is closed afterwards. */
export async function withRunner<Result>(
  { runner: existing, signal }: DiagnosticsJob,
  work: (runner: DiagnosticsRunner) => Promise<Result>,
): Promise<Result> {
  const runner = existing ?? (await openDiagnosticsRunner());
  const close = () => runner.close();
  signal?.addEventListener('abort', close);
  try {
    if (signal?.aborted) throw cancellation();
    return await work(runner);
  } finally {
    signal?.removeEventListener('abort', close);
    if (!existing) close();
  }
}

/** Maps items concurrently, with as many at a time as keep the runner busy. The results have the order of the items. */
export async function mapConcurrently<Item, Result>(
  { concurrency }: DiagnosticsRunner,
  items: readonly Item[],
  work: (item: Item) => Promise<Result>,
  { signal, onProgress }: Pick<DiagnosticsJob, 'signal' | 'onProgress'> = {},
): Promise<Result[]> {
  const results: Result[] = [];
  let done = 0;
  const processItem = async (item: Item, index: number) => {
    if (signal?.aborted) throw cancellation();
    results[index] = await work(item);
    onProgress?.(++done / items.length);
  };
  await runConcurrently(items, processItem, { limits: { jobs: concurrency } });
  return results;
}
