import { dsp, makeEffect, pinkNoise, type TestKind, testKinds } from '../dsp/effects/test-effect';
import { asFloats, minute, minutes, rate as recordingRate } from './recording';
import { type BenchEntry, bestOf } from './run';
import { timeCommand } from './time-command';

const rate = 48000;
const blockFrames = 128;
const blockMs = (1000 * blockFrames) / rate;
const seconds = 20;
const noise = pinkNoise(rate);

/** An entry for each kernel, so that they can be selected by name. */
export const effects: BenchEntry[] = testKinds.map((kind) => ({
  name: `Effect: ${kind.name}`,
  goal: '30 times real time, no block over a quarter of its time',
  run: () => measure(kind),
}));

/** Effects on ten minutes of stereo in blocks of the size that applying them uses. */
export const besideSox: BenchEntry[] = [
  {
    name: 'One band of an equalizer',
    kind: 10,
    params: [0, 0, 0, 60, 2, 0, 100, 0, 0.7, 1, 1000, 3, 1],
    reference: 'equalizer 1000 1q 3',
  },
  { name: 'A reverb', kind: 80, params: [50, 1500, 50, 100, 8000, 80, 50, 80, 90, 40], reference: 'reverb' },
].map(({ name, kind, params, reference }) => ({
  name: `${name} on ten minutes of stereo`,
  goal: 'no slower than sox',
  run() {
    const effect = makeEffect(kind, params, { rate: recordingRate });
    const [left, right] = minute.map(asFloats);
    const block = 8192;
    const scratch = dsp.floats(2 * block);
    const time = bestOf(3, () => {
      for (let start = 0; start + block <= left.length; start += block) {
        scratch.view().set(left.subarray(start, start + block));
        scratch.view().set(right.subarray(start, start + block), block);
        dsp.x.fx_process(effect, scratch.ptr, block);
      }
    });
    scratch.free();
    dsp.x.fx_free(effect);
    const settings = `-r ${recordingRate} -c 2 -b 24 -e signed SOURCE -n ${reference}`;
    return `${((time * minutes) / 1000).toFixed(2)} s (${timeCommand('sox', settings)})`;
  },
}));

/** Processes stereo noise in blocks of the size that the audio thread uses. */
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
  // The 99.9th percentile, since the system interrupts a few blocks in ten thousand.
  const slowest = times.sort((a, b) => b - a)[Math.ceil(times.length / 1000)];
  const share = Math.round((100 * slowest) / blockMs);
  return `${Math.round((1000 * seconds) / total)} times real time, slowest block ${share} % of its time`;
}
