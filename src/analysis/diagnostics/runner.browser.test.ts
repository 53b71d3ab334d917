import { expect, test } from 'vitest';
import { createChannel } from '../../waveform/commands/test-app';
import { openDiagnosticsRunner } from './runner';
import { scanDiagnostic } from './scan';

test('requests run in threads, transfer their samples and fail independently', async () => {
  const runner = await openDiagnosticsRunner();
  const samples = new Float32Array([0.25, -0.5]);
  const peak = runner.run('peak', { samples });
  expect(samples.length).toBe(0);
  const impossible = runner.run('peaks', { samples: new Float32Array(9), win: 1e-9 });
  const peaks = runner.run('peaks', { samples: new Float32Array([1, 0, -2]), win: 2 });
  await expect(impossible).rejects.toThrow('Out of DSP memory');
  expect([await peak, await peaks]).toEqual([0.5, new Float32Array([1, 2])]);

  const waiting = runner.run('levels', { samples: new Float32Array(500_000), win: 100 });
  runner.close();
  const cancelled = { name: 'AbortError', message: 'Cancelled' };
  await expect(waiting).rejects.toMatchObject(cancelled);
  await expect(runner.run('peak', { samples: new Float32Array(1) })).rejects.toMatchObject(cancelled);
});

test('a scan reports its progress, and a cancelled one ends its runner at once', async () => {
  const runner = await openDiagnosticsRunner();
  const channels = [createChannel(3_000_000, (i) => Math.sin(i / 20))];
  const values = { tolerance: 1, minRun: 3 };
  const request = { effect: 'declipper', values, channels, rate: 48000, start: 0, end: 3_000_000, runner };
  const reported: number[] = [];
  await scanDiagnostic({ ...request, onProgress: (fraction) => reported.push(fraction) });
  expect(reported).toEqual(reported.toSorted((a, b) => a - b));
  expect(reported.at(-1)).toBe(1);

  const cancelling = new AbortController();
  const scan = scanDiagnostic({
    ...request,
    signal: cancelling.signal,
    onProgress: () => cancelling.abort(),
  });
  await expect(scan).rejects.toThrow('Cancelled');
  await expect(runner.run('peak', { samples: new Float32Array(1) })).rejects.toThrow('Cancelled');
});
