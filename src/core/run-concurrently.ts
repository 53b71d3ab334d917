/** The limits of concurrent work. */
export interface ConcurrencyLimits {
  readonly jobs: number;
  /** Absent: memory is not limited. */
  readonly bytes?: number;
}

export interface ConcurrencyOptions<Item> {
  /** About how much memory an item needs. One that needs more than there is runs alone. */
  bytesOf?(item: Item): number;
  /** Once aborted, nothing more is begun. */
  signal?: AbortSignal;
  /** Default: what the device has. */
  limits?: ConcurrencyLimits;
}

/** A job for each processor, and a quarter of the memory: the rest is for what is open. */
function deviceLimits(): ConcurrencyLimits {
  const { hardwareConcurrency, deviceMemory = 4 } = navigator as Navigator & { deviceMemory?: number };
  return { jobs: hardwareConcurrency || 4, bytes: (deviceMemory * 2 ** 30) / 4 };
}

/**
 * Runs asynchronous work on items, in order, with limited concurrency. Resolves when all jobs that were started have
 * ended. After the first failure no more are started, and this rejects with it.
 */
export async function runConcurrently<Item>(
  items: readonly Item[],
  work: (item: Item, index: number) => Promise<void>,
  { bytesOf = () => 0, signal, limits = deviceLimits() }: ConcurrencyOptions<Item> = {},
): Promise<void> {
  const { jobs, bytes: most = Number.POSITIVE_INFINITY } = limits;
  const running = new Set<Promise<void>>();
  const failures: unknown[] = [];
  let used = 0;
  for (const [index, item] of items.entries()) {
    const bytes = bytesOf(item);
    while (running.size > 0 && (running.size >= jobs || used + bytes > most)) {
      await Promise.race(running);
    }
    if (signal?.aborted || failures.length > 0) break;
    used += bytes;
    const job = work(item, index)
      .catch((error) => void failures.push(error))
      .finally(() => {
        used -= bytes;
        running.delete(job);
      });
    running.add(job);
  }
  await Promise.all(running);
  if (failures.length > 0) throw failures[0];
}
