/**
 * Ignores further calls while the work is running, so that a double-click opens only one dialog that has to be loaded
 * first.
 */
export function ignoreWhileRunning<Args extends unknown[], Result>(
  work: (...args: Args) => Promise<Result>,
): (...args: Args) => Promise<Result | null> {
  let running = false;
  return async (...args) => {
    if (running) return null;
    running = true;
    try {
      return await work(...args);
    } finally {
      running = false;
    }
  };
}
