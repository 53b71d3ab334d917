import { expect, test } from '@playwright/test';

test('a new file is filled, cut, mended and converted, by mouse and by keys', async ({ page }) => {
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
