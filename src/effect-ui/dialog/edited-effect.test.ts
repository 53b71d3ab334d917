import { expect, test } from 'vitest';
import type { App } from '../../core/app';
import { amplify } from '../../effects/catalogue/amplify';
import { EditedEffect } from './edited-effect';

test('linked sliders keep their distance after one has been clamped to its range', () => {
  const effect = new EditedEffect({
    app: {} as App,
    def: amplify,
    values: { left: 0, right: -6, linked: true },
  });
  for (const left of [-50, -96, -96, 0]) effect.set('left', left);
  expect(effect.values).toMatchObject({ left: 0, right: -6 });
  effect.set('linked', false);
  effect.set('right', 0);
  effect.set('linked', true);
  effect.set('left', 3);
  expect(effect.values).toMatchObject({ left: 3, right: 3 });
});
