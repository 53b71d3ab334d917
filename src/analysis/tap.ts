import type { App } from '../core/app';
import type { OutputTap } from '../engine/engine';

/** A panel's subscription to the samples of the output. The engine sends them only while there are subscribers. */
export interface TapClient {
  start(): void;
  stop(): void;
}

export function createTapClient({ engine }: App, handler: (tap: OutputTap) => void): TapClient {
  let unsubscribe: (() => void) | null = null;
  return {
    start() {
      if (unsubscribe) return;
      engine.tap(true);
      unsubscribe = engine.on('tap', (tap) => {
        // One more message may arrive after playback has stopped.
        if (engine.playing) handler(tap);
      });
    },
    stop() {
      if (!unsubscribe) return;
      unsubscribe();
      unsubscribe = null;
      engine.tap(false);
    },
  };
}
