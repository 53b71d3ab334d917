import type { App } from '../core/app';
import type { OutputTap } from '../engine/engine';

/** What a panel hears of the output while it is shown: the engine sends it only while somebody listens. */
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
        // One more can come after playback has stopped.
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
