import { expect, test } from 'vitest';
import { sine } from '../../../dsp/effects/test-effect';
import { declipper } from '../catalogue/declipper';
import { runOver } from '../test-range';

const tone = sine(440, -12, 9999);

const largest = (samples: Float32Array) =>
  samples.reduce((max, sample) => Math.max(max, Math.abs(sample)), 0);
const largestError = (a: Float32Array, b: Float32Array) =>
  a.reduce((max, sample, i) => Math.max(max, Math.abs(sample - b[i])), 0);

test('makes headroom for restored peaks, unless the gain is 0', async () => {
  const clipped = sine(440, 6, 9999).map((sample) => Math.max(-1, Math.min(1, sample)));
  const peakAt = async (gain: number) => {
    const { channels } = await runOver(declipper, [clipped, tone], { gain, method: 1 });
    // Both channels have the same gain.
    expect(channels[1][1010] / tone[1010]).toBeCloseTo(channels[0][3] / clipped[3], 5);
    return largest(channels[0]);
  };
  expect(await peakAt(0)).toBeCloseTo(2, 1);
  expect(await peakAt(-3)).toBeCloseTo(1, 5);
  expect(await peakAt(-12)).toBeCloseTo(0.5, 1);
});

test('applies the gain, and keeps silence', async () => {
  const { channels } = await runOver(declipper, [tone, new Float32Array(9999)], {
    gain: -6,
  });
  expect(
    largestError(
      channels[0],
      tone.map((sample) => sample * 10 ** -0.3),
    ),
  ).toBeLessThan(0.01);
  expect((await runOver(declipper, [new Float32Array(5)])).channels[0]).toEqual(new Float32Array(5));
});
