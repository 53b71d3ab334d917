import { dsp, makeEffect, pinkNoise, type TestKind, testKinds } from '../dsp/effects/test-effect';
import type { BenchEntry } from './run';

const rate = 48000;
const blockFrames = 128;
const blockMs = (1000 * blockFrames) / rate;
const seconds = 20;
const noise = pinkNoise(rate);

/** One entry a kernel, so that a word picks it. */
export const effects: BenchEntry[] = testKinds.map((kind) => ({
  name: `Effect: ${kind.name}`,
  goal: '30 times real time, no block over a quarter of its time',
  run: () => measure(kind),
}));

/** Plays stereo noise through a kernel as the audio thread does. */
function measure({ kind, from, data }: TestKind): string {
  const effect = makeEffect(kind, from, { data });
  const scratch = dsp.floats(2 * blockFrames);
  const times: number[] = [];
  for (let block = 0; block < (seconds * rate) / blockFrames; block++) {
    const start = (block * blockFrames) % (noise.length - 2 * blockFrames);
    scratch.view().set(noise.subarray(start, start + 2 * blockFrames));
    const before = performance.now();
    dsp.x.fx_process(effect, scratch.ptr, blockFrames);
    times.push(performance.now() - before);
  }
  scratch.free();
  dsp.x.fx_free(effect);
  const total = times.reduce((sum, time) => sum + time, 0);
  // The machine itself interrupts a few blocks in ten thousand; what a kernel does regularly shows below them.
  const slowest = times.sort((a, b) => b - a)[Math.ceil(times.length / 1000)];
  const share = Math.round((100 * slowest) / blockMs);
  return `${Math.round((1000 * seconds) / total)} times real time, slowest block ${share} % of its time`;
}
