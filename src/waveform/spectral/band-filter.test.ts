import { expect, test } from 'vitest';
import { effectParamVector } from '../../effects/chain-entry';
import { getEffect } from '../../effects/registry';
import { spectralBandFilter } from './band-filter';

test.each([
  ['all frequencies', 0, 24_000, null],
  ['frequencies above 300 Hz', 300, 24_000, { mode: 1, cutoff: 300 }],
  ['frequencies below 3400 Hz', 0, 3400, { mode: 0, cutoff: 3400, highCutoff: 3400 }],
  ['a band', 300, 3400, { mode: 2, cutoff: 300, highCutoff: 3400 }],
])('a selection of %s filters out all others', (_, low, high, values) => {
  const filter = spectralBandFilter(low, high, 48_000);
  const wanted = { type: 0, order: 8, highCutoff: 20_000, ...values };
  expect(filter?.params).toEqual(
    values ? effectParamVector(getEffect('scientificFilter')!, wanted) : undefined,
  );
});
