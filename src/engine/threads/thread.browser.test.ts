import { expect, test, vi } from 'vitest';
import type { TestProtocol } from './test-worker';
import { runInThread, Thread } from './thread';
import { transfer } from './thread-protocol';

function countWorkers() {
  const ended = vi.fn();
  const start = vi.fn(() => {
    const worker = new Worker(new URL('./test-worker.ts', import.meta.url), { type: 'module' });
    const terminate = worker.terminate.bind(worker);
    worker.terminate = () => {
      ended();
      terminate();
    };
    return worker;
  });
  return { start, count: () => [start.mock.calls.length, ended.mock.calls.length] };
}

const never = () => new Promise<number>(() => {});

test('a job sends messages, gets answers, and transfers samples both ways', async () => {
  const { start, count } = countWorkers();
  const samples = new Float32Array([0.25, -0.5]);
  const parts: string[] = [];
  const request = transfer({ act: 'scale' as const, samples }, [samples]);
  const scaled = await runInThread<TestProtocol>(start, request, {
    onPart(part) {
      parts.push(part);
      return 2;
    },
  });
  expect(scaled).toEqual(new Float32Array([0.5, -1]));
  expect(parts).toEqual(['half way', 'factor']);
  expect(samples.length).toBe(0);
  expect(count()).toEqual([1, 1]);
});

test.each([
  ['it throws', { act: 'fail' as const }, never, 'Out of DSP memory'],
  ['its worker crashes', { act: 'crash' as const }, never, 'Broken'],
  ['its worker ends without an error', { act: 'vanish' as const }, never, 'The work has failed.'],
  [
    'the handler of its messages throws',
    { act: 'scale' as const },
    () => {
      throw new Error('The disk is full');
    },
    'The disk is full',
  ],
  ['its request cannot be sent', { act: 'fail' as const, samples: never as never }, never, 'cloned'],
])('rejects a job with the error if %s, and terminates its worker', async (_, request, onPart, reason) => {
  const { start, count } = countWorkers();
  await expect(runInThread<TestProtocol>(start, request, { onPart })).rejects.toThrow(reason);
  expect(count()).toEqual([1, 1]);
});

test('rejects a job if its worker cannot be loaded', async () => {
  const start = () => new Worker('/no-such-worker.js', { type: 'module' });
  const job = runInThread<TestProtocol>(start, { act: 'wait' }, { failure: 'Rendering failed' });
  await expect(job).rejects.toThrow('Rendering failed');
});

test('a job continues if the browser grants the page locks that its workers hold', async () => {
  const grantAll = (_: string, ...others: unknown[]) =>
    (others.at(-1) as LockGrantedCallback<unknown>)({} as Lock);
  const request = vi.spyOn(navigator.locks, 'request').mockImplementation(grantAll as never);
  const { start } = countWorkers();
  const job = runInThread<TestProtocol>(
    start,
    { act: 'scale', samples: new Float32Array([1]) },
    {
      async onPart(part) {
        if (part === 'factor') await vi.waitFor(() => expect(request).toHaveBeenCalledTimes(2));
        return 5;
      },
    },
  );
  expect(await job).toEqual(new Float32Array([5]));
  request.mockRestore();
});

test('aborting rejects a job at once and terminates its worker; a job aborted before starts none', async () => {
  const { start, count } = countWorkers();
  const aborting = new AbortController();
  const options = {
    signal: aborting.signal,
    onPart() {
      aborting.abort();
      return never();
    },
  };
  const cancelled = { name: 'AbortError', message: 'Cancelled' };
  await expect(runInThread<TestProtocol>(start, { act: 'wait' }, options)).rejects.toMatchObject(cancelled);
  expect(count()).toEqual([1, 1]);
  await expect(runInThread<TestProtocol>(start, { act: 'wait' }, options)).rejects.toMatchObject(cancelled);
  expect(count()).toEqual([1, 1]);
});

test('a thread continues other jobs if one is aborted, and restarts after a crash', async () => {
  const { start, count } = countWorkers();
  const thread = new Thread<TestProtocol>(start);
  const aborting = new AbortController();
  const waiting = thread.run({ act: 'wait' }, { signal: aborting.signal, onPart: never });
  const samples = new Float32Array([1]);
  const other = thread.run({ act: 'scale', samples }, { onPart: () => 3 });
  aborting.abort();
  await expect(waiting).rejects.toThrow('Cancelled');
  expect(await other).toEqual(new Float32Array([3]));
  expect(await thread.run({ act: 'count' })).toBe(1);

  await expect(thread.run({ act: 'crash' }, { onPart: never })).rejects.toThrow('Broken');
  expect(await thread.run({ act: 'count' })).toBe(0);
  const last = thread.run({ act: 'wait' }, { onPart: never });
  thread.end();
  await expect(last).rejects.toThrow('Cancelled');
  expect(count()).toEqual([2, 2]);
});
