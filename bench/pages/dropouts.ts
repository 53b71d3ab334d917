import type { AudioEngine } from '../../src/engine/engine';

/**
 * Calls `onTick` 60 times per second during playback, until it returns false. Returns the total length of the dropouts
 * in milliseconds.
 */
export async function measureDropouts(
  engine: AudioEngine,
  onTick: (tick: number) => boolean,
): Promise<number> {
  let dropoutMs = 0;
  const stopCounting = engine.on('output-underrun', (dropout) => {
    dropoutMs += 1000 * dropout.seconds;
  });
  for (let tick = 0; onTick(tick); tick++) {
    await new Promise((resolve) => setTimeout(resolve, 1000 / 60));
  }
  stopCounting();
  return dropoutMs;
}
