import { type JobOptions, Thread } from './thread';
import type { ThreadProtocol } from './thread-protocol';

/** How long a thread waits for another job before it ends. */
const restMs = 10_000;

interface Member<Protocol extends ThreadProtocol> {
  readonly thread: Thread<Protocol>;
  timer?: ReturnType<typeof setTimeout>;
}

/** Threads for jobs that take all of a processor. Each job has one for itself as long as there are processors. */
export class ThreadPool<Protocol extends ThreadProtocol> {
  readonly #startWorker: () => Worker;
  readonly #most: number;
  #members: Member<Protocol>[] = [];

  /** By default one processor is left to the page and the sound. */
  constructor(startWorker: () => Worker, most = Math.max(1, (navigator.hardwareConcurrency || 2) - 1)) {
    this.#startWorker = startWorker;
    this.#most = most;
  }

  async run(request: Protocol['request'], options?: JobOptions<Protocol>): Promise<Protocol['result']> {
    const member = this.#choose();
    clearTimeout(member.timer);
    try {
      return await member.thread.run(request, options);
    } finally {
      // Jobs that are cancelled together all find none left.
      clearTimeout(member.timer);
      if (member.thread.jobs === 0) member.timer = setTimeout(() => this.#end(member), restMs);
    }
  }

  /** The one with the fewest jobs, or a new one where all have some. */
  #choose(): Member<Protocol> {
    const [least] = this.#members.toSorted((a, b) => a.thread.jobs - b.thread.jobs);
    if (least && (least.thread.jobs === 0 || this.#members.length === this.#most)) return least;
    const member = { thread: new Thread<Protocol>(this.#startWorker) };
    this.#members.push(member);
    return member;
  }

  #end(member: Member<Protocol>): void {
    member.thread.end();
    this.#members = this.#members.filter((other) => other !== member);
  }
}
