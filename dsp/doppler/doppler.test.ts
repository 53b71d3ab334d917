import { expect, it } from 'vitest';
import { dopplerShifter } from '../../src/effects/catalogue/doppler-shifter';
import { effectParamVector } from '../../src/effects/chain-entry';
import { dopplerPitchRatio } from '../../src/effects/doppler-path';
import { normalizeValues } from '../../src/effects/values';
import { dsp, sine } from '../effects/test-effect';

const rate = 48000;
const tone = sine(1000, -6, 4 * rate);

/** Renders a moving sound for one ear: -1 is the left one, 1 the right one, 0 both. */
function move(sound: Float32Array, ear: number, changes: Record<string, number | boolean>) {
  const values = normalizeValues(dopplerShifter, changes);
  const params = dsp.copyIn(Float32Array.from(effectParamVector(dopplerShifter, values)));
  const input = dsp.copyIn(sound);
  const output = dsp.floats(sound.length);
  dsp.x.special_doppler(input.ptr, sound.length, rate, ear, params.ptr, params.n, output.ptr);
  const rendered = output.view().slice();
  for (const buffer of [params, input, output]) buffer.free();
  return { rendered, path: values };
}

/** The frequency around a time, measured between the first and the last rising zero crossing in 50 ms. */
function pitchAt(samples: Float32Array, seconds: number): number {
  const rises: number[] = [];
  const first = Math.round((seconds - 0.025) * rate);
  for (let i = first; i < first + 0.05 * rate; i++) {
    if (samples[i - 1] < 0 && samples[i] >= 0) rises.push(i - samples[i] / (samples[i] - samples[i - 1]));
  }
  return ((rises.length - 1) * rate) / (rises[rises.length - 1] - rises[0]);
}

function levelAround(samples: Float32Array, seconds: number): number {
  const part = samples.subarray((seconds - 0.02) * rate, (seconds + 0.02) * rate);
  return 10 * Math.log10(part.reduce((sum, sample) => sum + sample * sample, 0) / part.length);
}

it.each<{ name: string; changes: Record<string, number> }>([
  { name: 'a car that passes', changes: { startDistance: 40, velocity: 25, comingFrom: -90, passFront: 6 } },
  { name: 'a carousel', changes: { path: 1, radius: 15, velocity: 12, startAngle: -90, centerFront: 10 } },
])('$name has the pitch of its path', ({ changes }) => {
  const { rendered, path } = move(tone, 0, changes);
  for (const seconds of [0.2, 1, 1.6, 2.2, 3.5]) {
    expect(pitchAt(rendered, seconds) / 1000).toBeCloseTo(dopplerPitchRatio(path, seconds), 2);
  }
});

it('is louder when it is near, and on the side where it is', () => {
  const car = { startDistance: 40, velocity: 25, comingFrom: -90, passFront: 6 };
  const [left, right] = [-1, 1].map((ear) => move(tone, ear, car).rendered);
  expect(levelAround(left, 0.5) - levelAround(right, 0.5)).toBeGreaterThan(6);
  expect(levelAround(right, 3) - levelAround(left, 3)).toBeGreaterThan(6);
  expect(levelAround(left, 1.6) - levelAround(left, 0.2)).toBeGreaterThan(10);
});

it('leaves the sound of a static source unchanged', () => {
  const still = { path: 1, radius: 100, velocity: 1, distanceVolume: false, directionVolume: false };
  const { rendered } = move(tone, 0, still);
  rendered.forEach((sample, i) => expect(Math.abs(sample - tone[i])).toBeLessThan(1e-3));
});
