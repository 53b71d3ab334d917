import { cancellation } from '../../core/command';
import { type ThreadCommand, type ThreadProtocol, type ThreadReport, transferred } from './thread-protocol';

/** What a job in a worker knows of the page. */
export interface ThreadJob<Protocol extends ThreadProtocol> {
  /** Aborted once nobody wants the result any more. Work without a pause never hears of it. */
  readonly signal: AbortSignal;
  tell(part: Protocol['part']): void;
  /** Tells the page something and waits for its answer. Rejects when the job is aborted. */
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
      post<Protocol>({ type: 'error', id, message: error instanceof Error ? error.message : String(error) });
    } finally {
      jobs.delete(id);
    }
  };

  addEventListener('message', ({ data }: MessageEvent<ThreadCommand<Protocol>>) => {
    if (data.type === 'start') void serve(data.id, data.request);
    else if (data.type === 'answer') jobs.get(data.id)?.takeAnswer(data.question, data.answer);
    else jobs.get(data.id)?.abort();
  });
}

class ServedJob<Protocol extends ThreadProtocol> implements ThreadJob<Protocol> {
  readonly #id: number;
  readonly #aborting = new AbortController();
  readonly #questions = new Map<number, (answer: Protocol['answer']) => void>();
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
      const abort = () => reject(this.signal.reason);
      this.signal.addEventListener('abort', abort);
      this.#questions.set(question, (answer) => {
        this.signal.removeEventListener('abort', abort);
        resolve(answer);
      });
      post<Protocol>({ type: 'part', id: this.#id, part, question }, part);
    });
  }

  takeAnswer(question: number, answer: Protocol['answer']): void {
    this.#questions.get(question)?.(answer);
    this.#questions.delete(question);
  }

  abort(): void {
    this.#aborting.abort(cancellation());
  }
}

/** Passes on how far work is, from 0 to 1, no more often than every `gap` milliseconds, and always the end. */
export function reportNowAndThen(
  report: (fraction: number) => void,
  gap: number,
): (fraction: number) => void {
  let reported = Number.NEGATIVE_INFINITY;
  return (fraction) => {
    const now = performance.now();
    if (fraction < 1 && now - reported < gap) return;
    reported = now;
    report(fraction);
  };
}

function post<Protocol extends ThreadProtocol>(report: ThreadReport<Protocol>, content?: unknown): void {
  self.postMessage(report, { transfer: transferred(content) });
}
