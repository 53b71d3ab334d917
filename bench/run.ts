/**
 * The speed of what people wait for. Each entry measures the program beside a reference that runs in the
 * same process, so that the numbers mean something on any machine.
 */
export interface BenchEntry {
  name: string;
  /** What the entry must reach, in words. */
  goal: string;
  /** Returns the measured line, such as "0.4 ms (a copy of the samples takes 310 ms)". */
  run(): string | Promise<string>;
}

/** The shortest of several runs, in milliseconds. */
export function bestOf(rounds: number, action: () => unknown): number {
  let best = Number.POSITIVE_INFINITY;
  for (let round = 0; round < rounds; round++) {
    const start = performance.now();
    action();
    best = Math.min(best, performance.now() - start);
  }
  return best;
}

/** The same for actions that pause, one after the other. */
export async function bestOfAsync(rounds: number, action: () => Promise<unknown>): Promise<number> {
  let best = Number.POSITIVE_INFINITY;
  for (let round = 0; round < rounds; round++) {
    const start = performance.now();
    await action();
    best = Math.min(best, performance.now() - start);
  }
  return best;
}
