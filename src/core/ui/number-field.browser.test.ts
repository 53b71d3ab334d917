import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { showDialog } from './dialog';
import { buildNumberField } from './number-field';

test('a decimal comma is accepted, and an invalid text is replaced by the last valid one', async () => {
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

test('a dialog stays open until its numbers are valid', async () => {
  const taken = vi.fn();
  const field = buildNumberField({ min: 1, max: 64, value: 8 });
  field.addEventListener('change', taken);
  const answer = showDialog({ title: 'Tracks', body: field });
  const ok = page.getByRole('button', { name: 'OK' });
  await userEvent.fill(field, '0:07.500');
  await userEvent.click(ok);
  await expect.element(page.getByRole('alert')).toHaveTextContent('Enter a number from 1 to 64.');
  expect([field.value, document.activeElement, taken.mock.calls.length]).toEqual(['0:07.500', field, 0]);
  await userEvent.fill(field, '12');
  await userEvent.click(ok);
  expect([await answer, field.valueAsNumber]).toEqual([true, 12]);
});
