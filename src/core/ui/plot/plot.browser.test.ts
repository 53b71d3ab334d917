import { expect, test, vi } from 'vitest';
import { cdp } from 'vitest/browser';
import { createPlot } from './plot';

function showPlot(onDraw: (length: number) => void) {
  const samples = new Float32Array(1000);
  const { el } = createPlot('test', 'Samples', () => onDraw(samples.length));
  el.style.cssText = 'width: 100px; height: 100px';
  document.body.append(el);
  return new WeakRef(samples);
}

test('a plot is redrawn in a new theme, and frees its samples after its dialog has closed', async () => {
  const onDraw = vi.fn();
  const samples = showPlot(onDraw);
  await expect.poll(() => onDraw.mock.calls.length).toBe(1);
  dispatchEvent(new Event('themechange'));
  await expect.poll(() => onDraw.mock.calls.length).toBe(2);
  document.querySelector('.plot')!.remove();
  const isInMemory = async () => {
    await cdp().send('HeapProfiler.collectGarbage');
    return samples.deref() !== undefined;
  };
  await expect.poll(isInMemory).toBe(false);
});
