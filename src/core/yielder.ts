import { cancellation } from './command';

/** The maximum time in milliseconds for which work may block the main thread: less than a display frame. */
const maxBlockingMs = 8;

/** Yields to the event loop. A timer would take longer, and a whole second in hidden tabs. */
export function nextTask(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}

/**
 * Returns a function for long work on the main thread to await after each small step. It yields to the event loop every
 * few milliseconds, so that the page stays responsive.
 */
export function createYielder(): () => Promise<void> {
  let deadline = performance.now() + maxBlockingMs;
  return async () => {
    if (performance.now() < deadline) return;
    await nextTask();
    deadline = performance.now() + maxBlockingMs;
  };
}

/** Called by long work after each step, with the fraction that is done. Throws once the user has cancelled. */
export type Checkpoint = (done: number) => void | Promise<void>;

/** Creates a checkpoint for long work on the main thread, which reports progress and yields to the event loop. */
export function createCheckpoint(signal: AbortSignal, report: (fraction: number) => void): Checkpoint {
  const pause = createYielder();
  return async (done) => {
    report(done);
    await pause();
    if (signal.aborted) throw cancellation();
  };
}
