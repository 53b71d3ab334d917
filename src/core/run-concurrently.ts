/** The limits of concurrent work. */
export interface ConcurrencyLimits {
  readonly jobs: number;
  /** Absent: memory is not limited. */
  readonly bytes?: number;
}

export interface ConcurrencyOptions<Item> {
  /** The approximate memory that an item needs. If that exceeds the limit, the item runs alone. */
  bytesOf?(item: Item): number;
  /** Once aborted, no more jobs are started. */
  signal?: AbortSignal;
  /** Default: by the processors and the memory of the device. */
  limits?: ConcurrencyLimits;
}

/** One job per processor, and a quarter of the memory, since open documents need the rest. */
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
  const { jobs, bytes: maxBytes = Number.POSITIVE_INFINITY } = limits;
  const running = new Set<Promise<void>>();
  const failures: unknown[] = [];
  let used = 0;
  for (const [index, item] of items.entries()) {
    const bytes = bytesOf(item);
    while (running.size > 0 && (running.size >= jobs || used + bytes > maxBytes)) {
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
