/*
 * Operates a hot number by drags, typing, double-clicks and keys in a real browser. Each way ends
 * in the same value, so the tests compare the calls of `onInput` and `onChange` with `getValue`,
 * and check where the focus goes when the text field replaces the button and gives way to it
 * again.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../../styles/base.css';
import { drag } from '../test-pointer';
import { createHotNumber, type HotNumberOptions } from './hot-number';

function showHotNumber(options: Partial<HotNumberOptions> = {}) {
  const onInput = vi.fn();
  const onChange = vi.fn();
  const hot = createHotNumber({ value: 50, min: 0, max: 100, label: 'Mix', onInput, onChange, ...options });
  // The extra button gives the Tab key a control to move to.
  document.body.replaceChildren(hot, document.createElement('button'));
  return { hot, onInput, onChange };
}

const field = page.getByRole('textbox', { name: 'Mix' });

test('a drag changes the value by a step per two pixels, and a shorter one is a click', async () => {
  const { hot, onInput, onChange } = showHotNumber();
  // The first move is 4 pixels or 2 steps, the second makes it 20 pixels or 10 steps from the
  // start.
  await drag(hot, [30, 10], [34, 10], [50, 10]);
  expect(onInput.mock.calls).toEqual([[52], [60]]);
  expect(onChange.mock.calls).toEqual([[60]]);
  await expect.element(field).not.toBeInTheDocument();

  // Shift makes each step count ten times, so 60 + 100 is limited to 100.
  await drag(hot, [30, 10], [50, 10], { shift: true });
  expect(hot.getValue()).toBe(100);

  await drag(hot, [30, 10], [32, 10]);
  await expect.element(field).toHaveFocus();
});

// 12.4 snaps to the default step of 1. Text that is not a number parses to NaN, which is not
// committed, and an emptied field is ignored.
test.for([
  { typed: '12.4', accepted: 12 },
  { typed: '500', accepted: 100 },
  { typed: 'loud', accepted: undefined },
  { typed: '{Delete}', accepted: undefined },
  { typed: '7{Escape}', accepted: undefined },
])('typing "$typed" sets $accepted', async ({ typed, accepted }) => {
  const { hot, onChange } = showHotNumber();
  hot.click();
  await userEvent.keyboard(`${typed}{Enter}`);
  expect(onChange.mock.calls).toEqual(accepted === undefined ? [] : [[accepted]]);
  expect(hot.getValue()).toBe(accepted ?? 50);
});

test('a digit typed on the focused number replaces it', async () => {
  const { hot, onChange } = showHotNumber();
  hot.focus();
  await userEvent.keyboard('20{Enter}');
  expect(onChange.mock.calls).toEqual([[20]]);
  expect(document.activeElement).toBe(hot);
});

test('leaving an unchanged text field does not round the value, and Tab moves to the next control', async () => {
  const { hot, onChange } = showHotNumber({ value: 15.734, format: (value) => `${value.toFixed(1)} kHz` });
  hot.click();
  // The pattern that strips units does not match kHz, so the unit stays in the text.
  await expect.element(field).toHaveValue('15.7 kHz');
  await userEvent.tab();
  expect(onChange).not.toHaveBeenCalled();
  expect(hot.getValue()).toBe(15.734);
  expect(document.activeElement).toBe(hot.nextElementSibling);
});

test('a double-click restores the default, although its first click opens the text field', async () => {
  const { hot, onChange } = showHotNumber({ defaultValue: 25 });
  await userEvent.dblClick(hot);
  expect(onChange.mock.calls).toEqual([[25]]);
  expect(document.activeElement).toBe(hot);
});

test('keys step through the values and stop at the ends', async () => {
  const { hot, onChange } = showHotNumber();
  hot.focus();
  // Shift and PageUp move by ten steps. ArrowRight at the maximum still reports 100 again.
  await userEvent.keyboard('{ArrowUp}{Shift>}{ArrowLeft}{/Shift}{PageUp}{Home}{End}{ArrowRight}');
  expect(onChange.mock.calls.flat()).toEqual([51, 41, 51, 0, 100, 100]);

  // Without limits, Home and End have no value to go to.
  const endless = showHotNumber({ min: undefined, max: undefined });
  endless.hot.focus();
  await userEvent.keyboard('{Home}{End}');
  expect(endless.onChange).not.toHaveBeenCalled();
});
