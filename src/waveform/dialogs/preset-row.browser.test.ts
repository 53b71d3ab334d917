/*
 * Drives the preset row on a real page through saving, choosing and deleting. `level` plays the
 * dialog's value and `saved` its stored presets; the row reaches both only through the callbacks,
 * so the test can check what is displayed as well as what was stored.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { buildPresetRow } from './preset-row';

test('presets can be saved under unused names, chosen and deleted', async () => {
  const builtIn = [{ name: 'Quiet', level: 1 }];
  let saved: readonly { name: string; level: number }[] = [];
  let level = 5;
  const row = buildPresetRow({
    builtIn,
    read: () => saved,
    store(changed) {
      saved = changed;
    },
    current: () => ({ name: `Level ${level}`, level }),
    find: (presets) => presets.find((preset) => preset.level === level),
    // The level has to change before the update, which looks for the preset that equals it. `row`
    // is already assigned here, because this runs only on a later selection.
    choose(preset) {
      ({ level } = preset);
      row.update();
    },
  });
  document.body.replaceChildren(row.el);
  row.update();
  const choice = page.getByRole('combobox');
  await expect.element(choice).toHaveDisplayValue('Custom');

  await userEvent.click(page.getByRole('button', { name: 'Save as Preset' }));
  const name = page.getByRole('textbox', { name: 'Preset name:' });
  await expect.element(name).toHaveValue('Level 5');
  // Trimmed and in lower case this equals the built-in name, so the prompt stays open for the next
  // attempt.
  await userEvent.fill(name, ' quiet ');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('A built-in preset has that name.');
  await userEvent.fill(name, ' Loud ');
  await userEvent.keyboard('{Enter}');
  await expect.element(choice).toHaveDisplayValue('Loud (yours)');
  expect(saved).toEqual([{ name: 'Loud', level: 5 }]);

  const remove = page.getByRole('button', { name: 'Delete Preset' });
  await userEvent.selectOptions(choice, 'Quiet');
  expect(level).toBe(1);
  await expect.element(remove).toBeDisabled();
  await userEvent.selectOptions(choice, 'Loud (yours)');
  await userEvent.click(remove);
  await expect.element(choice).toHaveDisplayValue('Custom');
  expect(saved).toEqual([]);
});
