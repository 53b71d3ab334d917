import type { AudioEngine } from '../../src/engine/engine';

/**
 * Calls `turn` 60 times a second while a file plays, until it answers false. Returns the milliseconds of sound that the
 * device had to do without.
 */
export async function countLost(engine: AudioEngine, turn: (turns: number) => boolean): Promise<number> {
  let lost = 0;
  const stopCounting = engine.on('late', (dropout) => {
    lost += 1000 * dropout.seconds;
  });
  for (let turns = 0; turn(turns); turns++) {
    await new Promise((resolve) => setTimeout(resolve, 1000 / 60));
  }
  stopCounting();
  return lost;
}
