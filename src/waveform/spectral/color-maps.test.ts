import { expect, test } from 'vitest';
import { colorLookupTable } from './color-maps';

test('loud sound is bright in the dark theme, and dark on white in the light one', () => {
  const dark = colorLookupTable('ember', false);
  const light = colorLookupTable('ember', true);
  expect([...dark.subarray(0, 4), ...dark.subarray(1020)]).toEqual([5, 4, 12, 255, 253, 242, 180, 255]);
  expect([...light.subarray(0, 4), ...light.subarray(1020)]).toEqual([251, 251, 251, 255, 5, 4, 12, 255]);
});
