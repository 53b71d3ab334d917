import { readFileSync } from 'node:fs';
import { expect, type Page, test } from '@playwright/test';

const status = (page: Page) => page.locator('.status-bar');
const notice = (page: Page, text: string) => page.locator('.toast', { hasText: text });

/** Waits until the recording has passed a time in seconds. */
async function waitForTime(page: Page, seconds: number) {
  const time = page.getByRole('button', { name: 'Playhead time' });
  await expect.poll(async () => Number((await time.textContent())!.split(':')[1])).toBeGreaterThan(seconds);
}

test('a recording continues while another file is active, and is saved whole when its file closes', async ({
  page,
}) => {
  await page.goto('/');
  await page.getByRole('region', { name: 'Editor panel group' }).getByText('Record', { exact: true }).click();
  const name = await page.getByLabel('File Name:').inputValue();
  expect(name).toMatch(/^Recording \d{4}-\d\d-\d\d \d\d\.\d\d\.\d\d$/);
  await page.keyboard.press('Enter');
  await expect(status(page)).toContainText('Recording...');
  await waitForTime(page, 1);

  await page.keyboard.press('Alt+Shift+N');
  await page.getByLabel('Sample Rate:').selectOption('44100 Hz');
  await page.keyboard.press('Enter');
  await expect(page.getByRole('tab', { name: 'Editor: Untitled' })).toBeVisible();
  await page.keyboard.press('Space');
  await expect(notice(page, 'Recording goes on.')).toBeVisible();

  await page.getByRole('option', { name }).or(page.getByRole('row', { name })).dblclick();
  await waitForTime(page, 2);
  await page.keyboard.press('Alt+w');
  await page.getByRole('button', { name: 'Stop and Close' }).click();
  await expect(status(page)).toContainText('Recorded');
  const [, seconds] = /Recorded (\d+\.\d) seconds/.exec((await status(page).textContent())!)!;
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await page.getByLabel('Location:').selectOption('download');
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  const file = readFileSync(await (await download).path());
  const headerBytes = 44;
  const bytesPerSecond = file.readUInt32LE(28);
  expect(((file.length - headerBytes) / bytesPerSecond).toFixed(1)).toBe(seconds);
});
