import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../styles/base.css';
import { showDialog } from '../ui/dialog';
import { buildElement } from '../ui/element';
import { drag, touch } from '../ui/test-pointer';
import { preventClickThrough } from './click-through';

const pressed = vi.fn();
const pressEvents = ['pointerdown', 'mousedown', 'click', 'dblclick'];
const editor = buildElement('button', { style: { position: 'fixed', inset: '0' } });
for (const type of pressEvents) editor.addEventListener(type, () => pressed(type));
const ok = page.getByRole('button', { name: 'OK' });
const ask = () => showDialog({ title: 'Title', body: buildElement('p', 'Text') });

beforeAll(() => {
  document.body.append(editor);
  preventClickThrough();
});
beforeEach(() => pressed.mockClear());

test('a double-click on OK clicks nothing below the dialog, but the next click and Enter do', async () => {
  const answer = ask();
  await userEvent.dblClick(ok);
  expect(await answer).toBe(true);
  expect(pressed).not.toHaveBeenCalled();
  editor.focus();
  await userEvent.keyboard('{Enter}');
  await userEvent.click(editor, { position: { x: 5, y: 5 } });
  expect(pressed.mock.calls.flat()).toEqual(['click', 'pointerdown', 'mousedown', 'click']);
});

test('a double tap on OK clicks nothing below the dialog', async () => {
  const answer = ask();
  const { x, y } = ok.element().getBoundingClientRect();
  for (const offset of [5, 12]) {
    await touch(editor, 'touchStart', [x + offset, y + 5]);
    await touch(editor, 'touchEnd');
  }
  expect(await answer).toBe(true);
  expect(pressed).not.toHaveBeenCalled();
});

test('only the second of three quick clicks that answer two questions is ignored', async () => {
  const answers = ask().then(ask);
  const { x, y } = ok.element().getBoundingClientRect();
  // Later than the clicks of other tests.
  const start = Date.now() / 1000 + 1;
  for (const time of [start, start + 0.3, start + 0.6]) await drag(editor, [x + 5, y + 5], { time });
  expect(await answers).toBe(true);
  expect(pressed).not.toHaveBeenCalled();
});

test('a double-click that opens a dialog clicks nothing in it', async () => {
  const body = buildElement('button', { style: { width: '300px', height: '300px' }, onclick: pressed });
  editor.addEventListener('click', () => showDialog({ title: 'Title', body }), { once: true });
  await userEvent.dblClick(editor);
  expect(pressed.mock.calls.flat()).toEqual(['pointerdown', 'mousedown', 'click']);
  await userEvent.click(body, { position: { x: 5, y: 5 } });
  expect(pressed).toHaveBeenCalledTimes(4);
  await userEvent.click(ok);
});

test('on a Mac, a click that opens the menu by Control presses no button', async () => {
  const platform = vi.spyOn(navigator, 'platform', 'get').mockReturnValue('MacIntel');
  await drag(editor, [5, 5], { ctrl: true });
  platform.mockRestore();
  expect(pressed).not.toHaveBeenCalledWith('click');
});
