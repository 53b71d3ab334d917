import { cancellation } from './command';

/** How long one stretch of work may hold up the page, in milliseconds: less than a display frame. */
const maxBlockingMs = 8;

/** Resolves once the page has had its turn. A timer would wait, and out of sight for a whole second. */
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

/** For long work in small steps: await what this returns after each, and the page stays free to draw and answer. */
export function createYielder(): () => Promise<void> {
  let pause = performance.now() + maxBlockingMs;
  return async () => {
    if (performance.now() < pause) return;
    await nextTask();
    pause = performance.now() + maxBlockingMs;
  };
}

/** What long work calls after each step, with the share that is done. Fails once the user has cancelled. */
export type Checkpoint = (done: number) => void | Promise<void>;

/** For work on the page that reports how far it is: between its steps the page draws and answers. */
export function createCheckpoint(signal: AbortSignal, report: (fraction: number) => void): Checkpoint {
  const pause = createYielder();
  return async (done) => {
    report(done);
    await pause();
    if (signal.aborted) throw cancellation();
  };
}
