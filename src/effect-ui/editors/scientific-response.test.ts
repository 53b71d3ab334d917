/*
 * Checks that the group delay axis gets a round top and step, and that the curve stays below that
 * top.
 */
import { expect, test } from 'vitest';
import { designScientificFilter, logFrequencyGrid } from '../../effects/filter-design';
import { scientificResponse } from './scientific-response';

const grid = logFrequencyGrid(360, 20, 20_000);

// In the last case the delay is far below 1 ms, so the minimum of 1 counts: 1.1 rounds up to 2, in
// steps of 0.4.
test.for([
  [8, 500, { top: 5, step: 1 }],
  [8, 100, { top: 20, step: 4 }],
  [1, 10_000, { top: 2, step: 0.4 }],
] as const)('the delay of order %i at %i Hz fits its axis', ([order, cutoff, axis]) => {
  const sections = designScientificFilter({ type: 0, mode: 0, order, cutoff }, 48_000);
  const response = scientificResponse('delay', sections, grid, 48_000, 0);
  expect(response).toMatchObject({ ...axis, bottom: 0 });
  expect(Math.max(...response.values)).toBeLessThan(axis.top);
});
