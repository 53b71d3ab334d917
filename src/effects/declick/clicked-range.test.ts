import { describe, expect, test } from 'vitest';
import { sine } from '../../../dsp/effects/test-effect';
import { clickPopEliminator, declicker } from '../catalogue/click-repair';
import { runOver } from '../test-range';

/** Longer than a piece of the search. */
const length = 600_000;
const tone = sine(440, -12, length);
const positions = [1000, 524_287, 524_300, 599_000];
const clicked = tone.slice();
for (const at of positions) clicked.fill(0.9, at, at + 3);

const largestError = (a: Float32Array, b: Float32Array) =>
  a.reduce((max, sample, i) => Math.max(max, Math.abs(sample - b[i])), 0);

describe.each([declicker, clickPopEliminator])('$name', (effect) => {
  test('does not change clean audio', async () => {
    const { channels, progress } = await runOver(effect, [tone, tone]);
    expect(channels.map((samples) => largestError(samples, tone))).toEqual([0, 0]);
    expect(progress.at(-1)).toBe(1);
  });

  test('repairs clicks, also at the boundary of two pieces', async () => {
    const { channels } = await runOver(effect, [clicked]);
    expect(largestError(channels[0], tone)).toBeLessThan(0.01);
  });
});
