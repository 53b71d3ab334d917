import { type JobOptions, Thread } from './thread';
import type { ThreadProtocol } from './thread-protocol';

/** The idle time after which a thread ends. */
const maxIdleMs = 10_000;

interface Member<Protocol extends ThreadProtocol> {
  readonly thread: Thread<Protocol>;
  timer?: ReturnType<typeof setTimeout>;
}

/** A pool of worker threads for CPU-bound jobs. Jobs only share a thread when there are more jobs than processors. */
export class ThreadPool<Protocol extends ThreadProtocol> {
  readonly #startWorker: () => Worker;
  readonly #maxThreads: number;
  #members: Member<Protocol>[] = [];

  /** By default, one processor is left for the page and the audio thread. */
  constructor(startWorker: () => Worker, maxThreads = Math.max(1, (navigator.hardwareConcurrency || 2) - 1)) {
    this.#startWorker = startWorker;
    this.#maxThreads = maxThreads;
  }

  async run(request: Protocol['request'], options?: JobOptions<Protocol>): Promise<Protocol['result']> {
    const member = this.#choose();
    clearTimeout(member.timer);
    try {
      return await member.thread.run(request, options);
    } finally {
      // Jobs that are cancelled together all see 0 jobs left, and each sets a timer.
      clearTimeout(member.timer);
      if (member.thread.jobs === 0) member.timer = setTimeout(() => this.#end(member), maxIdleMs);
    }
  }

  /** Returns the thread with the fewest jobs, or a new one if all are busy. */
  #choose(): Member<Protocol> {
    const [least] = this.#members.toSorted((a, b) => a.thread.jobs - b.thread.jobs);
    if (least && (least.thread.jobs === 0 || this.#members.length === this.#maxThreads)) return least;
    const member = { thread: new Thread<Protocol>(this.#startWorker) };
    this.#members.push(member);
    return member;
  }

  #end(member: Member<Protocol>): void {
    member.thread.end();
    this.#members = this.#members.filter((other) => other !== member);
  }
}
