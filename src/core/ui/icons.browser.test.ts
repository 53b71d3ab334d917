import { expect, test } from 'vitest';
import { createIcon, registerIcons } from './icons';

test('a registered icon replaces one of the library, and an unknown name shows a dashed square', () => {
  const scissors = createIcon('scissors').innerHTML;
  expect(scissors).toContain('<path');
  registerIcons({ scissors: '<path d="M0 0h24"/>' });
  expect(createIcon('scissors').innerHTML).toBe('<path d="M0 0h24"></path>');
  expect(createIcon('no such glyph').innerHTML).toBe(createIcon('square-dashed').innerHTML);
  expect(createIcon('scissors').getAttribute('style')).toBeNull();
  expect(createIcon('scissors', 14).getAttribute('style')).toBe('--icon-size: 14px;');
});
