/**
 * A benchmark of something that users wait for. Each one also measures a reference in the same run, so that the results
 * are meaningful on any machine.
 */
export interface BenchEntry {
  name: string;
  /** The performance goal, as text. */
  goal: string;
  /** Returns the result as text, such as "0.4 ms (a copy of the samples takes 310 ms)". */
  run(): string | Promise<string>;
}

/** Returns the shortest time of several runs in milliseconds. */
export function bestOf(rounds: number, action: () => unknown): number {
  let best = Number.POSITIVE_INFINITY;
  for (let round = 0; round < rounds; round++) {
    const start = performance.now();
    action();
    best = Math.min(best, performance.now() - start);
  }
  return best;
}

/** Returns the shortest time of several asynchronous runs in milliseconds. They run one after the other. */
export async function bestOfAsync(rounds: number, action: () => Promise<unknown>): Promise<number> {
  let best = Number.POSITIVE_INFINITY;
  for (let round = 0; round < rounds; round++) {
    const start = performance.now();
    await action();
    best = Math.min(best, performance.now() - start);
  }
  return best;
}
