import { cancellation } from '../../core/command';
import {
  type ThreadCommand,
  type ThreadProtocol,
  type ThreadReport,
  transferablesOf,
} from './thread-protocol';

export interface JobOptions<Protocol extends ThreadProtocol> {
  /** Handles messages of the running job. Returns the answer to a question. */
  onPart?(part: Protocol['part']): Protocol['answer'] | undefined | Promise<Protocol['answer'] | undefined>;
  /** Aborting rejects at once with a cancellation. */
  signal?: AbortSignal;
  /** The error message for a worker that fails without one. */
  failure?: string;
}

interface Job<Protocol extends ThreadProtocol> extends JobOptions<Protocol> {
  resolve(result: Protocol['result']): void;
  reject(error: unknown): void;
}

/**
 * Runs one job in a new worker, which is terminated afterwards in any case. Rejects with the job's error. The worker's
 * side is `serveJobs`.
 */
export async function runInThread<Protocol extends ThreadProtocol>(
  startWorker: () => Worker,
  request: Protocol['request'],
  options?: JobOptions<Protocol>,
): Promise<Protocol['result']> {
  const thread = new Thread<Protocol>(startWorker);
  try {
    return await thread.run(request, options);
  } finally {
    thread.end();
  }
}

/**
 * A long-lived worker that runs several jobs at a time. It starts with the first job, and again with the next one after
 * a crash.
 */
export class Thread<Protocol extends ThreadProtocol> {
  readonly #startWorker: () => Worker;
  readonly #jobs = new Map<number, Job<Protocol>>();
  #worker: Worker | null = null;
  #lastId = 0;

  constructor(startWorker: () => Worker) {
    this.#startWorker = startWorker;
  }

  /** The number of unfinished jobs. */
  get jobs(): number {
    return this.#jobs.size;
  }

  async run(request: Protocol['request'], options: JobOptions<Protocol> = {}): Promise<Protocol['result']> {
    const { signal } = options;
    if (signal?.aborted) throw cancellation();
    const id = ++this.#lastId;
    const abort = () => this.#abort(id, cancellation());
    signal?.addEventListener('abort', abort);
    try {
      return await new Promise<Protocol['result']>((resolve, reject) => {
        this.#jobs.set(id, { ...options, resolve, reject });
        this.#post({ type: 'start', id, request }, request);
      });
    } finally {
      signal?.removeEventListener('abort', abort);
      this.#jobs.delete(id);
    }
  }

  /** Terminates the worker and cancels its jobs. */
  end(): void {
    this.#stop(() => cancellation());
  }

  #post(command: ThreadCommand<Protocol>, content?: unknown): void {
    this.#worker ??= this.#start();
    this.#worker.postMessage(command, transferablesOf(content));
  }

  #start(): Worker {
    const worker = this.#startWorker();
    const fail = (message?: string) =>
      this.#stop(({ failure = 'The work has failed.' }) =>
        message ? namedError({ name: 'WorkerError', message }) : new Error(failure),
      );
    worker.onmessage = ({ data }: MessageEvent<ThreadReport<Protocol>>) => {
      if (data.type !== 'alive') return this.#receive(data);
      // Granted when the worker is gone. If it was not terminated here, it has crashed.
      void navigator.locks.request(data.lock, async () => {
        if (this.#worker === worker && !(await grantsHeldLocks()) && this.#worker === worker) fail();
      });
    };
    worker.onerror = ({ message }) => fail(message);
    worker.onmessageerror = () => fail();
    return worker;
  }

  #stop(reason: (job: Job<Protocol>) => Error): void {
    this.#worker?.terminate();
    this.#worker = null;
    for (const job of this.#jobs.values()) job.reject(reason(job));
    this.#jobs.clear();
  }

  #receive(report: Exclude<ThreadReport<Protocol>, { type: 'alive' }>): void {
    const job = this.#jobs.get(report.id);
    if (!job) return;
    if (report.type === 'part') void this.#takePart(job, report);
    else if (report.type === 'done') job.resolve(report.result);
    else job.reject(namedError(report));
  }

  async #takePart(
    job: Job<Protocol>,
    { id, part, question }: Extract<ThreadReport<Protocol>, { type: 'part' }>,
  ): Promise<void> {
    try {
      const answer = await job.onPart?.(part);
      if (question === undefined || !this.#jobs.has(id)) return;
      this.#post({ type: 'answer', id, question, answer }, answer);
    } catch (error) {
      this.#abort(id, error);
    }
  }

  #abort(id: number, reason: unknown): void {
    const job = this.#jobs.get(id);
    if (!job) return;
    this.#jobs.delete(id);
    this.#post({ type: 'abort', id });
    job.reject(reason);
  }
}

function namedError({ name, message }: { name: string; message: string }): Error {
  return Object.assign(new Error(message), { name });
}

/** A timeout for the start of a worker. */
const startTimeoutMs = 5000;

/**
 * Whether the page is granted locks that its workers hold. Happens in Chromium after site data was cleared while the
 * page is open: all new workers would seem to have crashed.
 */
async function grantsHeldLocks(): Promise<boolean> {
  const name = `quavelle-trial-${crypto.randomUUID()}`;
  const code = `navigator.locks.request('${name}', () => { postMessage(0); return new Promise(() => {}); })`;
  const address = URL.createObjectURL(new Blob([code]));
  const worker = new Worker(address);
  try {
    return await new Promise<boolean>((resolve) => {
      worker.onmessage = () =>
        resolve(navigator.locks.request(name, { ifAvailable: true }, (lock) => lock !== null));
      setTimeout(resolve, startTimeoutMs, false);
    });
  } finally {
    worker.terminate();
    URL.revokeObjectURL(address);
  }
}
