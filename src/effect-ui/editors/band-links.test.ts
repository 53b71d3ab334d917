/*
 * Checks how a change to one band's control spreads to the other bands, with and without linking.
 */
import { expect, test } from 'vitest';
import { multibandCompressor } from '../../effects/catalogue/multiband-compressor';
import { effectDefaults } from '../../effects/values';
import { linkedBandValues } from './band-links';

const linked = { ...effectDefaults(multibandCompressor), linkBands: true };

// Limits apply per band: -2 dB would rise above 0 and stops there, and a ratio of 20 stops at 30,
// while the remaining bands take the full change.
test.for([
  ['band1', 'Threshold', -15, { band2Threshold: -2 }, [-15, 0, -15, -15]],
  ['band1', 'Ratio', 4, { band3Ratio: 20 }, [4, 4, 30, 4]],
  ['band4', 'Attack', 2, {}, [20, 10, 6, 2]],
] as const)('a linked %s changes the %s of all bands', ([band, control, value, others, expected]) => {
  const moved = linkedBandValues({ ...linked, ...others }, band, control, value);
  expect([...moved.values()]).toEqual(expected);
});

test('bands that are not linked change separately', () => {
  const values = { ...linked, linkBands: false };
  expect([...linkedBandValues(values, 'band1', 'Gain', 3)]).toEqual([['band1Gain', 3]]);
});
