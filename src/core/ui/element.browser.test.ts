import { expect, test, vi } from 'vitest';
import { buildElement } from './element';

test('buildElement sets the classes, properties, attributes and children', () => {
  const onclick = vi.fn();
  const name = '<img src=x onerror=alert(1)>.wav';
  const element = buildElement(
    'button#open.button.primary',
    {
      onclick,
      type: 'button',
      disabled: false,
      hidden: null,
      tabindex: -1,
      'aria-busy': true,
      dataset: { command: 'file.open' },
      style: { '--chars': '6', flexDirection: 'row' },
    },
    [null, [name, [0]], false],
    buildElement('span', 'text'),
  );
  element.click();
  expect(onclick).toHaveBeenCalledOnce();
  const label = name.replace('<', '&lt;').replace('>', '&gt;');
  expect(element.outerHTML).toBe(
    `<button id="open" class="button primary" type="button" tabindex="-1" aria-busy="" data-command="file.open" style="--chars: 6; flex-direction: row;">${label}0<span>text</span></button>`,
  );
  expect(buildElement('').outerHTML).toBe('<div></div>');
  expect(buildElement('.a.b').outerHTML).toBe('<div class="a b"></div>');
});
