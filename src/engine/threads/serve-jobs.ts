import { cancellation, isCancellation } from '../../core/command';
import {
  type ThreadCommand,
  type ThreadProtocol,
  type ThreadReport,
  transferablesOf,
} from './thread-protocol';

/** The connection of a job in a worker to the page. */
export interface ThreadJob<Protocol extends ThreadProtocol> {
  /** Aborted when the job is cancelled. Synchronous work does not notice. */
  readonly signal: AbortSignal;
  tell(part: Protocol['part']): void;
  /** Sends a message and waits for the answer. Rejects when the job is aborted. */
  ask(part: Protocol['part']): Promise<Protocol['answer']>;
}

/** Makes a worker run the jobs that the page sends with `runInThread` or a `Thread`. */
export function serveJobs<Protocol extends ThreadProtocol>(
  run: (
    request: Protocol['request'],
    job: ThreadJob<Protocol>,
  ) => Protocol['result'] | Promise<Protocol['result']>,
): void {
  const jobs = new Map<number, ServedJob<Protocol>>();

  const serve = async (id: number, request: Protocol['request']) => {
    const job = new ServedJob<Protocol>(id);
    jobs.set(id, job);
    try {
      const result = await run(request, job);
      post<Protocol>({ type: 'done', id, result }, result);
    } catch (error) {
      const { name, message } = error instanceof Error ? error : new Error(String(error));
      post<Protocol>({ type: 'error', id, name, message });
    } finally {
      jobs.delete(id);
    }
  };

  addEventListener('message', ({ data }: MessageEvent<ThreadCommand<Protocol>>) => {
    if (data.type === 'start') void serve(data.id, data.request);
    else if (data.type === 'answer') jobs.get(data.id)?.takeAnswer(data.question, data.answer);
    else jobs.get(data.id)?.abort();
  });
  reportLiveness();
  // Pending questions of an aborted job reject, which is no error.
  addEventListener('unhandledrejection', (event) => {
    if (isCancellation(event.reason)) event.preventDefault();
  });
}

/** Holds a lock while the worker lives. One that runs out of memory ends without an event, but releases the lock. */
function reportLiveness(): void {
  const lock = `quavelle-thread-${Math.random().toString(36).slice(2)}`;
  void navigator.locks?.request(lock, () => {
    postMessage({ type: 'alive', lock } satisfies ThreadReport<ThreadProtocol>);
    return new Promise(() => {});
  });
}

interface Question<Answer> {
  resolve(answer: Answer): void;
  reject(reason: Error): void;
}

class ServedJob<Protocol extends ThreadProtocol> implements ThreadJob<Protocol> {
  readonly #id: number;
  readonly #aborting = new AbortController();
  readonly #questions = new Map<number, Question<Protocol['answer']>>();
  #lastQuestion = 0;

  constructor(id: number) {
    this.#id = id;
  }

  get signal(): AbortSignal {
    return this.#aborting.signal;
  }

  tell(part: Protocol['part']): void {
    post<Protocol>({ type: 'part', id: this.#id, part }, part);
  }

  ask(part: Protocol['part']): Promise<Protocol['answer']> {
    const question = ++this.#lastQuestion;
    return new Promise((resolve, reject) => {
      this.signal.throwIfAborted();
      post<Protocol>({ type: 'part', id: this.#id, part, question }, part);
      this.#questions.set(question, { resolve, reject });
    });
  }

  takeAnswer(question: number, answer: Protocol['answer']): void {
    this.#questions.get(question)?.resolve(answer);
    this.#questions.delete(question);
  }

  abort(): void {
    this.#aborting.abort(cancellation());
    for (const { reject } of this.#questions.values()) reject(cancellation());
    this.#questions.clear();
  }
}

/** Throttles progress reports to one every `minIntervalMs` milliseconds. The end is always reported. */
export function throttleProgress(
  report: (fraction: number) => void,
  minIntervalMs: number,
): (fraction: number) => void {
  let reported = Number.NEGATIVE_INFINITY;
  return (fraction) => {
    const now = performance.now();
    if (fraction < 1 && now - reported < minIntervalMs) return;
    reported = now;
    report(fraction);
  };
}

function post<Protocol extends ThreadProtocol>(report: ThreadReport<Protocol>, content?: unknown): void {
  self.postMessage(report, { transfer: transferablesOf(content) });
}
