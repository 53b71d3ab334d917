import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { createPropertiesPanel } from '../../panels/properties-panel';
import { showPanel, showSession } from '../test-session';

async function open(...clips: Parameters<typeof showSession>) {
  const { app, session } = await showSession(...clips);
  showPanel(createPropertiesPanel(app));
  session.selectClips(['a']);
  return {
    app,
    session,
    fill: async (label: string, text: string) => {
      await userEvent.fill(page.getByRole('textbox', { name: label, exact: true }), text);
      await userEvent.keyboard('{Enter}');
    },
  };
}

test('applies valid entries to the clip, and resets invalid ones', async () => {
  const { session, fill } = await open({ id: 'a', fadeIn: { length: 100, curve: -1 } });
  const clip = () => session.state.clips[0];
  for (const [typed, gain] of [
    ['-2,5 dB', -2.5],
    ['40', 24],
    ['loud', 24],
    ['', 24],
  ] as const) {
    await fill('Gain (dB)', typed);
    expect(clip().gain).toBe(gain);
    await expect.element(page.getByLabelText('Gain (dB)')).toHaveValue(String(gain));
  }
  await fill('Fade Out', '0:00.250');
  expect(clip().fadeOut.length).toBe(12000);
  const shape = page.getByLabelText('Fade In Shape');
  await expect.element(shape).toHaveDisplayValue('Custom');
  await shape.selectOptions('Cosine');
  expect(clip().fadeIn).toEqual({ length: 100, curve: 2 });
});

test('keeps the focus on a clicked check box, and summarizes several clips', async () => {
  const { session } = await open({ id: 'a' }, { id: 'b', start: 96000 });
  const loop = page.getByRole('checkbox', { name: 'Loop' });
  await loop.click();
  expect(session.state.clips[0].loop).toBe(true);
  await expect.element(loop).toHaveFocus();
  await expect.element(loop).toBeChecked();
  session.selectClips(['a', 'b']);
  await expect.element(page.getByText('2 clips')).toBeVisible();
  await expect.element(page.getByText('0:00.000 to 0:03.000')).toBeVisible();
});
