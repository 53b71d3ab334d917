import { expect, type Page, test } from '@playwright/test';
import { exportFile, openFile, rampFile } from './files';

const lanes = (page: Page) => page.getByRole('application', { name: 'Waveform of ramp.wav' });
const playhead = (page: Page) => page.getByRole('button', { name: 'Playhead time' });

/** Opens the ramp, with times displayed in samples. */
async function openRamp(page: Page): Promise<void> {
  await page.goto('/');
  await openFile(page, 'ramp.wav', rampFile().content);
  await page.getByRole('menuitem', { name: 'View', exact: true }).click();
  await page.getByRole('menuitem', { name: 'Time Display', exact: true }).click();
  await page.getByRole('menuitemcheckbox', { name: 'Samples' }).click();
}

test('a new file can be filled, cut, restored and converted with mouse and keys', async ({ page }) => {
  await page.goto('/');
  const status = page.locator('.status-bar');
  await page.getByText('New Audio File').click();
  await page.getByLabel('File Name:').fill('Room tone');
  await page.keyboard.press('Enter');
  await expect(page.getByRole('tab', { name: 'Editor: Room tone' })).toBeVisible();

  await page.getByRole('menuitem', { name: 'Edit', exact: true }).click();
  await page.getByRole('menuitem', { name: 'Insert', exact: true }).click();
  await page.getByRole('menuitem', { name: 'Silence...' }).click();
  await page.getByLabel('Duration:').fill('0:10.000');
  await page.keyboard.press('Enter');
  await expect(status).toContainText('0:10.000');

  await page.keyboard.press('Control+x');
  await expect(status).not.toContainText('0:10.000');
  await page.keyboard.press('Control+v');
  await page.keyboard.press('Control+v');
  await expect(status).toContainText('0:10.000');
  await page.keyboard.press('Control+z');

  await page.keyboard.press('Shift+T');
  await page.getByLabel('Presets:').selectOption({ label: 'CD: 44100 Hz Stereo 16-bit' });
  await page.getByRole('button', { name: 'OK' }).click();
  await expect(status).toContainText('44100 Hz • 16-bit • Stereo');
  await page.keyboard.press('Control+z');
  await expect(status).toContainText('48000 Hz • 32-bit (float) • Stereo');
});

test('deleting a typed selection is exact to the sample in the exported file', async ({ page }) => {
  await openRamp(page);
  for (const [edge, frame] of [
    ['end', '2000'],
    ['start', '1000'],
  ]) {
    await page.getByRole('textbox', { name: `Selection ${edge}` }).fill(frame);
    await page.keyboard.press('Enter');
  }
  await lanes(page).focus();
  await page.keyboard.press('Delete');
  await expect(page.locator('.status-bar')).toContainText('95000');
  const file = await exportFile(page, { format: 'Wave PCM (*.wav)' });
  const samples = new Float32Array(file.slice(-95000 * 4).buffer).map((sample) => sample * 131072);
  expect([samples[0], samples[999], samples[1000], samples[94999]]).toEqual([0, 999, 2000, 95999]);
});

test('Alt with an arrow key moves by a sample in the waveform, and to the next marker elsewhere', async ({
  page,
}) => {
  await openRamp(page);
  await page.keyboard.press('Control+j');
  await page.getByLabel('Time:').fill('48000');
  await page.keyboard.press('Enter');
  await page.keyboard.press('m');
  await lanes(page).focus();
  await page.keyboard.press('Alt+ArrowRight');
  await expect(playhead(page)).toHaveText('48001');
  await page.getByRole('tab', { name: 'Editor: ramp.wav' }).focus();
  await page.keyboard.press('Alt+ArrowRight');
  await expect(playhead(page)).toHaveText('96000');
  await page.keyboard.press('Alt+ArrowLeft');
  await expect(playhead(page)).toHaveText('48000');
});
