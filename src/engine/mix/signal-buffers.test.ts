import { expect, test } from 'vitest';
import { makeDsp } from '../../../tests/built-dsp';
import { EffectHost } from './effect-host';

const wave = (c: number) =>
  Float64Array.from({ length: 128 }, (_, i) => Math.sin(i * (c + 1)) * (1 + i / 128));

test.each([
  [2, 128],
  [6, 128],
  [2, 44],
  [2, 13],
])('the DSP module and JavaScript give the same result for %i channels and %i frames', (channels, frames) => {
  const host = new EffectHost(makeDsp().x, 48000);
  const { signalBuffers } = host;
  signalBuffers.track(channels);
  host.dsp.mem_alloc(2 ** 26); // The memory grows, which detaches earlier views.
  const moduleSignal = signalBuffers.track(channels);
  const otherSignal = moduleSignal.map((_, c) => wave(c));
  otherSignal.forEach((samples, c) => moduleSignal[c].set(samples));

  const results = [moduleSignal, otherSignal].map((signal) => {
    const peaks = signal.map((_, c) => signalBuffers.peakOf(signal, c, frames, 0.5, -0.01));
    host.samples.fill(0);
    signalBuffers.toEffects(signal, frames);
    const rounded = host.samples.slice();
    signalBuffers.fromEffects(signal, frames);
    const master = signalBuffers.master(channels);
    for (const row of master) row.fill(0.25);
    signal.forEach((_, c) => signalBuffers.addToMaster(channels - 1 - c, signal, c, frames, 0.5, 0.01));
    const copy = (rows: readonly Float64Array[]) => rows.map((samples) => samples.slice());
    return { peaks, rounded, signal: copy(signal), master: copy(master) };
  });

  expect(results[0]).toEqual(results[1]);
  expect(results[0].rounded.slice(0, frames)).toEqual(Float32Array.from(wave(0).subarray(0, frames)));
});
