import { readFileSync } from 'node:fs';
import { expect, type Page, test } from '@playwright/test';
import { nextFileChooser } from './files';

async function runCommand(page: Page, name: string) {
  const search = page.getByPlaceholder('Search commands');
  await search.fill(name);
  await search.press('Enter');
}

async function chooseFile(page: Page, command: string, name: string, text: string) {
  const chooser = nextFileChooser(page);
  await runCommand(page, command);
  await (await chooser).setFiles({ name, mimeType: 'text/plain', buffer: Buffer.from(text) });
}

test('settings can be exported and imported, and the program starts with invalid ones', async ({ page }) => {
  await page.goto('/');
  await runCommand(page, 'theme.light');
  const download = page.waitForEvent('download');
  await runCommand(page, 'exportSettings');
  const exported = await download;
  expect(exported.suggestedFilename()).toMatch(/^Quavelle Settings \d{4}-\d\d-\d\d\.json$/);
  const text = readFileSync(await exported.path(), 'utf8');
  const settings = JSON.parse(text);
  expect(settings).toMatchObject({ kind: 'quavelle-settings', version: 1, prefs: { theme: 'light' } });
  expect(text).toBe(JSON.stringify(settings, null, 2));

  const broken = {
    theme: 'dark',
    shortcuts: { 'edit.cut': 5 },
    layouts: { Default: { t: 'row' } },
    snap: null,
  };
  await chooseFile(page, 'importSettings', 'broken.json', JSON.stringify({ ...settings, prefs: broken }));
  await page.getByRole('dialog').getByRole('button', { name: 'Import' }).click();
  await expect(page.locator('html')).toHaveAttribute('data-theme', 'dark');
  await runCommand(page, 'window.events');
  await page.reload();
  await expect(page.getByRole('tab', { name: 'Events' })).toBeVisible();
  await expect(page.getByRole('tab', { name: 'Editor' })).toBeVisible();
  await expect(page.getByRole('tab', { name: 'Levels' })).toBeVisible();
});

test('a script can control the program and show its output', async ({ page }) => {
  await page.goto('/');
  const script = `
    app.eventLog.clear();
    for (let i = 0; i <= 500; i++) app.setStatus('Step ' + i);
    app.setStatus('Step 500');
    const { entries } = app.eventLog;
    log(entries.length, entries[0].message, entries.at(-1).id - entries[0].id);`;
  await chooseFile(page, 'runScript', 'steps.js', script);
  await page.getByRole('button', { name: 'Run', exact: true }).click();
  await expect(page.getByRole('dialog', { name: 'steps.js: Output' })).toContainText('500 Step 1 499');
});

test('Cut and Paste work on text in panels, and opening a panel restores a maximised editor', async ({
  page,
}) => {
  await page.goto('/');
  await page.keyboard.press('Alt+Shift+N');
  await page.getByLabel('File Name:').press('Enter');
  const search = page.getByPlaceholder('Search files');
  await search.fill('take one');
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Control+x');
  await expect(search).toHaveValue('');
  await page.keyboard.press('Control+v');
  await expect(search).toHaveValue('take one');

  await page.getByRole('tab', { name: 'Editor: Untitled' }).click();
  await page.keyboard.press('`');
  await expect(search).toBeHidden();
  await page.keyboard.press('Alt+9');
  await expect(search).toBeVisible();
  await expect(page.getByRole('option', { name: 'Open' })).toHaveAttribute('aria-selected', 'true');
});
