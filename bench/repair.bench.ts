import { declicker } from '../src/effects/catalogue/click-repair';
import { runOver } from '../src/effects/test-range';
import { makeDsp } from '../tests/built-dsp';
import { asFloats, minute, rate } from './recording';
import { type BenchEntry, bestOf, bestOfAsync } from './run';

const dsp = makeDsp();
const { x } = dsp;
const seconds = 10;
const count = seconds * rate;
const size = 2048;

/** Music with a click every tenth of a second. */
const sound = asFloats(minute[0].subarray(0, count));
for (let i = 5000; i < count; i += rate / 10) sound[i] = 0.9;

const bases = dsp.floats(8 * (size / 2 + 1));

const goal = 'a stereo file 15 times faster than it plays';

const declicking: BenchEntry = {
  name: 'Click repair',
  goal,
  async run() {
    const time = await bestOfAsync(3, () => runOver(declicker, [sound, sound]));
    return `${Math.round((1000 * seconds) / time)} times real time for both channels`;
  },
};

const inPlace: BenchEntry[] = [
  { name: 'Declipping', run: (ptr: number) => x.rs_declip(ptr, count, 0.5, 3, 1) },
  { name: 'Learning a sound', run: (ptr: number) => x.rs_sound_learn(ptr, count, size, 8, 100, bases.ptr) },
  {
    name: 'Removing a sound',
    run: (ptr: number) => x.rs_sound_remove(ptr, 1, count, size, bases.ptr, 8, 16, 40, 1, -40, 1, 0, rate, 0),
  },
].map(({ name, run }) => ({
  name,
  goal,
  run() {
    const samples = dsp.floats(count);
    const time = bestOf(3, () => {
      samples.view().set(sound);
      run(samples.ptr);
    });
    samples.free();
    return `${Math.round((1000 * seconds) / time / 2)} times real time for both channels`;
  },
}));

export const repairs: BenchEntry[] = [declicking, ...inPlace];
