import { expect, type Page, test } from '@playwright/test';

const stop = (page: Page) => page.getByRole('button', { name: 'Stop', exact: true });
const time = (page: Page) => page.getByRole('button', { name: 'Playhead time' });

/** Creates ten seconds of silence with the playhead at 1.5 s. */
test.beforeEach(async ({ page }) => {
  await page.goto('/');
  await page.keyboard.press('Alt+Shift+N');
  await page.getByLabel('File Name:').fill('Pause');
  await page.keyboard.press('Enter');
  const search = page.getByPlaceholder('Search commands');
  await search.fill('silence');
  await search.press('Enter');
  await page.getByLabel('Duration:').fill('10');
  await page.keyboard.press('Enter');
  await expect(page.locator('.status-bar')).toContainText('0:10.000');
  await jumpTo(page, '1.5');
});

async function jumpTo(page: Page, text: string) {
  await page.keyboard.press('Control+j');
  await page.getByLabel('Time:').fill(text);
  await page.keyboard.press('Enter');
}

async function play(page: Page) {
  await page.getByRole('button', { name: 'Play (Space)' }).click();
  await expect(stop(page)).toBeEnabled();
  await expect(time(page)).not.toHaveText('0:01.500');
}

test('Play starts, and Space stops and returns to the start position', async ({ page }) => {
  await play(page);
  await page.keyboard.press('Space');
  await expect(stop(page)).toBeDisabled();
  await expect(time(page)).toHaveText('0:01.500');
});

test('Space plays and stops wherever the focus is, after applying a typed selection', async ({ page }) => {
  await page.getByRole('textbox', { name: 'Selection end' }).fill('9');
  await play(page);
  await expect(page.getByRole('textbox', { name: 'Selection duration' })).toHaveValue('0:09.000');
  await page.keyboard.press('Space');
  await expect(stop(page)).toBeDisabled();
  for (const clicked of [
    page.getByRole('option', { name: 'Insert Silence' }),
    page.getByRole('tab', { name: 'Properties' }),
    page.getByTitle('Play files as you select them'),
    page.getByRole('button', { name: 'Dialogue' }),
  ]) {
    await clicked.click();
    await page.keyboard.press('Space');
    await expect(stop(page)).toBeEnabled();
    await page.keyboard.press('Space');
    await expect(stop(page)).toBeDisabled();
  }
});

test('the host can stop playback, but not close a file', async ({ page }) => {
  const send = (id: string) =>
    page.evaluate((detail) => dispatchEvent(new CustomEvent('audio-native-command', { detail })), id);
  await play(page);
  await send('file.close');
  await send('transport.stop');
  await expect(stop(page)).toBeDisabled();
  await expect(page).toHaveTitle('Pause * - Quavelle');
});
