import { afterEach, expect, test, vi } from 'vitest';
import { ThreadPool } from './thread-pool';

afterEach(() => {
  vi.useRealTimers();
});

test('a thread stays alive for a new job after several were cancelled at once', async () => {
  vi.useFakeTimers();
  const terminate = vi.fn();
  const worker = { postMessage() {}, terminate } as unknown as Worker;
  const pool = new ThreadPool<{ request: string; result: string }>(() => worker, 1);
  const cancelling = new AbortController();
  const { signal } = cancelling;
  const jobs = ['one', 'two'].map((request) => pool.run(request, { signal }).catch(() => 'cancelled'));
  cancelling.abort();
  await Promise.all(jobs);
  void pool.run('three');
  vi.advanceTimersByTime(60_000);
  expect(terminate).not.toHaveBeenCalled();
});
