import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { App } from '../app';
import { CommandRegistry } from '../commands';
import { Prefs } from '../prefs';
import { buildElement } from '../ui/element';
import { preventButtonFocus } from './button-focus';
import { handleGlobalKeyDown } from './keyboard';
import { keepBrowserMenuClosed } from './menu-key';

const run = vi.fn();
let enabled = true;
const app = { prefs: new Prefs(null), notify: vi.fn(), active: null, documentKinds: new Map() };
const commands = new CommandRegistry(app as unknown as App);
Object.assign(app, { commands });
const keys = [
  'Q',
  'Space',
  'Shift+Space',
  'Enter',
  'ArrowDown',
  'Delete',
  'Mod+X',
  'Mod+Z',
  'Mod+ArrowLeft',
  'Mod+K',
  'Alt+K',
  'F1',
];
commands.register(
  keys.map((key) => ({ id: key, label: key, shortcut: key, enabled: () => enabled, run: () => run(key) })),
);

let prevented = false;
addEventListener('keydown', (event) => {
  handleGlobalKeyDown(app as unknown as App, event);
  prevented = event.defaultPrevented;
});

beforeEach(() => {
  run.mockClear();
  enabled = true;
});

const field = '<input id="target" value="take one">';
const button = '<button id="target">Play</button>';

test.each([
  ['the page', '<div id="target" tabindex="0"></div>', '{ArrowDown}', 'ArrowDown'],
  ['the page', '<div id="target" tabindex="0"></div>', ' ', 'Space'],
  ['a text field', field, 'q', null],
  ['a text field', field, '{Control>}x{/Control}', null],
  ['a text field', field, '{Control>}{ArrowLeft}{/Control}', null],
  ['a text field', field, '{Control>}z{/Control}', 'Mod+Z'],
  ['a text field', field, '{Control>}k{/Control}', 'Mod+K'],
  ['a text field', field, '{Alt>}k{/Alt}', 'Alt+K'],
  ['a text field', field, '{F1}', 'F1'],
  ['a button', button, ' ', null],
  ['a button', button, '{Shift>} {/Shift}', 'Shift+Space'],
  ['a text field', field, '{Shift>} {/Shift}', null],
  ['a button for Enter alone', '<button data-enter-only id="target">Echo</button>', ' ', 'Space'],
  ['a button', button, '{Enter}', null],
  ['a button', button, 'q', 'Q'],
  ['a knob', '<button role="slider" id="target">Pan</button>', ' ', 'Space'],
  ['a knob', '<button role="slider" id="target">Pan</button>', '{Delete}', null],
  ['a check box', '<input type="checkbox" id="target">', ' ', null],
  ['a tab in front', '<button role="tab" aria-selected="true" id="target">Editor</button>', ' ', 'Space'],
  ['a tab behind', '<button role="tab" aria-selected="false" id="target">Mixer</button>', ' ', null],
  ['a menu', '<div role="menu"><div id="target" tabindex="0"></div></div>', '{ArrowDown}', null],
  ['a canvas with keys of its own', '<div data-own-keys id="target" tabindex="0"></div>', '{Delete}', null],
  [
    'a page below a dialog',
    '<div id="target" tabindex="0"></div><div class="dialog-backdrop"></div>',
    'q',
    null,
  ],
])('on %s (%s) the keys %s run %s', async (_, html, pressed, command) => {
  document.body.innerHTML = html;
  document.getElementById('target')!.focus();
  await userEvent.keyboard(pressed);
  expect(run.mock.calls.flat()).toEqual(command ? [command] : []);
});

test('shortcuts announce the state of a toggle, and that a command is disabled', async () => {
  const spoken = buildElement('div#live-region');
  document.body.replaceChildren(spoken);
  let on = false;
  const toggle = () => {
    on = !on;
  };
  commands.register({ id: 'snap', label: 'Snapping', shortcut: 'S', checked: () => on, run: toggle });
  await userEvent.keyboard('s');
  await expect.element(page.elementLocator(spoken)).toHaveTextContent('Snapping: on');
  enabled = false;
  await userEvent.keyboard('q');
  await expect.element(page.elementLocator(spoken)).toHaveTextContent('Q unavailable');
});

test('clicked buttons take no focus, but commit the text of a field first', async () => {
  document.body.innerHTML =
    `<main>${field}<div id="canvas" tabindex="0"></div>` +
    '<button>Play</button><label class="check"><input type="checkbox">Auto-play</label></main>';
  preventButtonFocus(document.querySelector('main')!);
  const target = document.querySelector<HTMLInputElement>('#target')!;
  const typed = vi.fn();
  target.addEventListener('change', typed);
  await userEvent.type(target, ' b');
  await userEvent.click(page.getByRole('button'));
  expect(typed).toHaveBeenCalledOnce();
  expect(document.activeElement).toBe(document.body);

  const canvas = document.getElementById('canvas')!;
  canvas.focus();
  await userEvent.click(page.getByText('Auto-play'));
  await expect.element(page.getByRole('checkbox')).toBeChecked();
  expect(document.activeElement).toBe(canvas);
});

test('the focus returns from a select element that was opened by pointer, with or without a choice', async () => {
  document.body.innerHTML =
    '<main><div id="canvas" tabindex="0"></div><select id="target"><option>Off<option>Read</select></main>';
  preventButtonFocus(document.querySelector('main')!);
  const canvas = document.getElementById('canvas')!;
  const list = document.querySelector('select')!;
  const choose = () => list.dispatchEvent(new Event('change', { bubbles: true }));
  canvas.focus();
  list.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  list.focus();
  choose();
  expect(document.activeElement).toBe(canvas);
  list.focus();
  choose();
  expect(document.activeElement).toBe(list);

  canvas.focus();
  await userEvent.click(list);
  await userEvent.keyboard('{Escape}');
  expect(document.activeElement).toBe(canvas);
});

test('arrow keys of disabled commands scroll the page, all other shortcuts are prevented', async () => {
  document.body.innerHTML = '<div id="target" tabindex="0"></div>';
  document.getElementById('target')!.focus();
  enabled = false;
  await userEvent.keyboard('{ArrowDown}');
  expect(prevented).toBe(false);
  await userEvent.keyboard('{Control>}k{/Control}');
  expect(prevented).toBe(true);
  expect(run).not.toHaveBeenCalled();
});

test('a character typed with AltGr is no shortcut, and a held key only repeats commands with autoRepeats', () => {
  document.body.innerHTML = field;
  const target = document.getElementById('target')!;
  const press = (init: KeyboardEventInit) =>
    target.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, cancelable: true, ...init }));
  press({ code: 'KeyK', key: '[', ctrlKey: true, modifierAltGraph: true });
  expect(run).not.toHaveBeenCalled();
  target.remove();
  commands.register({
    id: 'nudge',
    label: 'Nudge',
    shortcut: 'N',
    autoRepeats: true,
    run: (_, args) => run('nudge', args),
  });
  document.body.dispatchEvent(
    new KeyboardEvent('keydown', { bubbles: true, code: 'KeyN', key: 'ń', modifierAltGraph: true }),
  );
  expect(run).not.toHaveBeenCalled();
  for (const [code, key] of [
    ['Space', ' '],
    ['KeyN', 'n'],
  ])
    for (const repeat of [false, true, true])
      document.body.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, code, key, repeat }));
  const held = ['nudge', { held: true }];
  expect(run.mock.calls).toEqual([['Space'], ['nudge', undefined], held, held]);
});

test("Alt opens the browser's menu, but not when it was held for the mouse wheel", () => {
  keepBrowserMenuClosed();
  const releaseAlt = () => dispatchEvent(new KeyboardEvent('keyup', { key: 'Alt', cancelable: true }));
  const turnWheel = () => dispatchEvent(new WheelEvent('wheel', { altKey: true }));
  turnWheel();
  expect([releaseAlt(), releaseAlt()]).toEqual([false, true]);
  turnWheel();
  dispatchEvent(new Event('blur'));
  expect(releaseAlt()).toBe(true);
});
