import { expect, type Page, test } from '@playwright/test';
import { exportFile, openFile, rampFile } from './files';

async function choose(page: Page, ...names: string[]): Promise<void> {
  for (const name of names) await page.getByRole('menuitem', { name, exact: true }).click();
}

test('a session can be edited, saved, reopened and mixed down, exact to the sample', async ({ page }) => {
  const { samples, content } = rampFile();
  await page.goto('/');
  await openFile(page, 'ramp.wav', content);
  await choose(page, 'Multitrack', 'Insert Files...');
  const history = page.getByRole('listbox', { name: 'History' });
  await expect(history).toContainText('Insert File');

  // The ruler shows 30 seconds.
  await page.locator('.time-ruler').click({ position: { x: 18, y: 8 } });
  await page.keyboard.press('Control+k');
  await expect(history).toContainText('Split');
  await page.keyboard.press('Delete');
  await expect(history).toContainText('Delete');
  await page.keyboard.press('Control+z');

  await page.keyboard.press('Control+s');
  await expect(page.locator('.status-bar')).toContainText('Saved Untitled Session.qvsx to');

  await page.reload();
  await choose(page, 'File', 'Open Recent', 'Untitled Session.qvsx');
  await expect(page).toHaveTitle('Untitled Session.qvsx - Quavelle');
  await choose(page, 'Multitrack', 'Mixdown Session to New File', 'Entire Session');
  await expect(page).toHaveTitle(/mixdown/);
  const mix = await exportFile(page, { format: 'Wave PCM (*.wav)' });
  const frames = samples.length;
  const left = new Float32Array(mix.slice(mix.length - frames * 8).buffer).filter((_, i) => i % 2 === 0);
  expect(left).toEqual(samples);
});
