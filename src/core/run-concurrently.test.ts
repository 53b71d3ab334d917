import { expect, test } from 'vitest';
import { runConcurrently } from './run-concurrently';

test('jobs run concurrently within the memory limit, and one that exceeds it runs alone', async () => {
  let used = 0;
  const log: number[] = [];
  const work = async (bytes: number) => {
    log.push((used += bytes));
    await new Promise((resolve) => setTimeout(resolve));
    used -= bytes;
  };
  await runConcurrently([1, 1, 1, 9, 2, 2], work, {
    bytesOf: (bytes) => bytes,
    limits: { jobs: 2, bytes: 4 },
  });
  expect(log.indexOf(9)).toBe(3);
  expect(Math.max(...log.toSpliced(3, 1))).toBe(4);
});
