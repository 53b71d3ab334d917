import { cancellation } from '../../core/command';
import { runConcurrently } from '../../core/run-concurrently';
import { compileDspModule, type DspModule, loadDsp } from '../../engine/dsp';
import { ArrayPool } from '../../engine/threads/array-pool';
import { Thread } from '../../engine/threads/thread';
import { transfer } from '../../engine/threads/thread-protocol';
import type { DiagnosticsProtocol } from './messages';
import { type DiagnosticsOp, type OpArguments, type OpResult, runOp } from './ops';

/** Does what one scan or one repair needs done with samples. Whoever opens it closes it. */
export interface DiagnosticsRunner {
  /** Requests that keep it busy while they are under way together. */
  readonly concurrency: number;
  /** Memory for the samples of a request. What it holds has to be overwritten. */
  takeArray(length: number): Float32Array<ArrayBuffer>;
  /** The samples of the request move away: the caller cannot use them any more. */
  run<Op extends DiagnosticsOp>(op: Op, args: OpArguments<Op>): Promise<OpResult<Op>>;
  /** The same many times in one request, since each takes a while to get there and back. */
  runAll<Op extends DiagnosticsOp>(op: Op, calls: readonly OpArguments<Op>[]): Promise<OpResult<Op>[]>;
  /** Ends its threads. Requests that are under way are cancelled. */
  close(): void;
}

/** Starts a runner with threads of its own, as many as there is work for. One processor is left to page and sound. */
export async function openDiagnosticsRunner(): Promise<DiagnosticsRunner> {
  if (typeof Worker === 'undefined') return runOnPage(await loadDsp());
  const module = await compileDspModule();
  // Kept at hand with the page, but not in its first script.
  const { default: DiagnosticsWorker } = await import('./worker?worker&inline');
  const threads = Math.max(1, (navigator.hardwareConcurrency || 4) - 1);
  return new ThreadedRunner(module, () => new DiagnosticsWorker(), threads);
}

/** A runner for where there are no threads. */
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
  /** Each thread finds its next request waiting. */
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
      // After a crash the thread starts anew, with nothing.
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
  /** One that is open already, and stays open. */
  readonly runner?: DiagnosticsRunner;
  /** Aborting ends the runner at once. */
  readonly signal?: AbortSignal;
  onProgress?(fraction: number): void;
}

/** Lends the work a runner. One that was opened for it is closed, however it ends. */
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

/** Does the same with each item, as many at a time as keep the runner busy, and answers in the order of the items. */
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
