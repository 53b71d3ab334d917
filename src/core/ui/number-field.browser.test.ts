import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { buildNumberField } from './number-field';

test('a comma is a decimal point, and what is no number gives way to the one before', async () => {
  const taken = vi.fn();
  const field = buildNumberField({ min: -48, max: 24, step: 0.1, value: -6 });
  field.addEventListener('change', () => taken(field.valueAsNumber));
  document.body.replaceChildren(field);
  await userEvent.fill(field, '-2,5');
  await userEvent.tab();
  await userEvent.fill(field, 'loud');
  await userEvent.tab();
  expect([taken.mock.calls.flat(), field.value]).toEqual([[-2.5, -2.5], '-2,5']);
  await userEvent.click(field);
  await userEvent.keyboard('{ArrowUp}');
  expect(taken).toHaveBeenLastCalledWith(-2.4);
  await userEvent.clear(field);
  expect(field.valueAsNumber).toBeNaN();
});
