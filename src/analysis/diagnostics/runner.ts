import { cancellation } from '../../core/command';
import { workSideBySide } from '../../core/side-by-side';
import { compileDspModule, type DspModule, loadDsp } from '../../engine/dsp';
import { ThreadPool } from '../../engine/threads/thread-pool';
import { transfer } from '../../engine/threads/thread-protocol';
import { UsedArrays } from '../../engine/threads/used-arrays';
import type { DiagnosticsProtocol } from './messages';
import { type DiagnosticsOp, type OpArguments, type OpResult, runOp } from './ops';

/** Does what one scan or one repair needs done with samples. Whoever opens it closes it. */
export interface DiagnosticsRunner {
  /** Requests that keep it busy while they are under way together. */
  readonly width: number;
  /** Memory for the samples of a request. What it holds has to be overwritten. */
  takeArray(length: number): Float32Array<ArrayBuffer>;
  /** The samples of the request move away: the caller cannot use them any more. */
  run<Op extends DiagnosticsOp>(op: Op, args: OpArguments<Op>): Promise<OpResult<Op>>;
  /** The same many times in one request, since each takes a while to get there and back. */
  runAll<Op extends DiagnosticsOp>(op: Op, calls: readonly OpArguments<Op>[]): Promise<OpResult<Op>[]>;
  /** Requests that are under way are cancelled. */
  close(): void;
}

/** One processor is left to page and sound. */
const threads = Math.max(1, (globalThis.navigator?.hardwareConcurrency || 4) - 1);

let pool: ThreadPool<DiagnosticsProtocol> | undefined;

/** Starts a runner that works in threads, as many as there is work for. */
export async function openDiagnosticsRunner(): Promise<DiagnosticsRunner> {
  if (typeof Worker === 'undefined') return runOnPage(await loadDsp());
  const module = await compileDspModule();
  // Kept at hand with the page, but not in its first script.
  const { default: DiagnosticsWorker } = await import('./worker?worker&inline');
  pool ??= new ThreadPool(() => new DiagnosticsWorker(), threads);
  return new ThreadedRunner(module, pool);
}

/** A runner for where there are no threads. */
export function runOnPage(dsp: DspModule): DiagnosticsRunner {
  return {
    width: 1,
    takeArray: (length) => new Float32Array(length),
    run: async (op, args) => runOp(dsp, op, args),
    runAll: async (op, calls) => calls.map((args) => runOp(dsp, op, args)),
    close() {},
  };
}

class ThreadedRunner implements DiagnosticsRunner {
  /** Each thread finds its next request waiting. */
  readonly width = 2 * threads;
  readonly #module: WebAssembly.Module;
  readonly #pool: ThreadPool<DiagnosticsProtocol>;
  readonly #arrays = new UsedArrays(this.width);
  readonly #closing = new AbortController();

  constructor(module: WebAssembly.Module, pool: ThreadPool<DiagnosticsProtocol>) {
    this.#module = module;
    this.#pool = pool;
  }

  takeArray(length: number): Float32Array<ArrayBuffer> {
    return this.#arrays.take(length);
  }

  async run<Op extends DiagnosticsOp>(op: Op, args: OpArguments<Op>): Promise<OpResult<Op>> {
    const [result] = await this.runAll(op, [args]);
    return result;
  }

  async runAll<Op extends DiagnosticsOp>(op: Op, calls: readonly OpArguments<Op>[]): Promise<OpResult<Op>[]> {
    const samples = calls.map((args) => args.samples);
    const results = await this.#pool.run(transfer({ op, calls, module: this.#module }, samples), {
      signal: this.#closing.signal,
      failure: 'Diagnostics failed',
      onPart: (used) => void this.#arrays.put(used),
    });
    return results as OpResult<Op>[];
  }

  close(): void {
    this.#closing.abort();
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
  { runner: given, signal }: DiagnosticsJob,
  work: (runner: DiagnosticsRunner) => Promise<Result>,
): Promise<Result> {
  const runner = given ?? (await openDiagnosticsRunner());
  const close = () => runner.close();
  signal?.addEventListener('abort', close);
  try {
    if (signal?.aborted) throw cancellation();
    return await work(runner);
  } finally {
    signal?.removeEventListener('abort', close);
    if (!given) close();
  }
}

/** Does the same with each item, as many at a time as keep the runner busy, and answers in the order of the items. */
export async function workThrough<Item, Result>(
  { width }: DiagnosticsRunner,
  items: readonly Item[],
  work: (item: Item) => Promise<Result>,
  { signal, onProgress }: Pick<DiagnosticsJob, 'signal' | 'onProgress'> = {},
): Promise<Result[]> {
  const results: Result[] = [];
  let done = 0;
  const workOn = async (item: Item, index: number) => {
    if (signal?.aborted) throw cancellation();
    results[index] = await work(item);
    onProgress?.(++done / items.length);
  };
  await workSideBySide(items, workOn, { room: { jobs: width } });
  return results;
}
