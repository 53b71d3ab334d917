import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { chromium, expect, type Page, test } from '@playwright/test';
import { chromiumFlags, findChromium } from '../../scripts/tools.js';

let profile: string;
let browser: ChildProcess;

test.beforeEach(async () => {
  profile = await mkdtemp(join(tmpdir(), 'quavelle-'));
});
test.afterEach(async () => {
  await crash();
  await rm(profile, { recursive: true, force: true, maxRetries: 5 });
});

/** Opens the program in a separate browser, which keeps its profile after a crash. */
async function openWindow(address: string): Promise<Page> {
  const flags = [
    ...['--headless', '--no-sandbox', '--window-size=1440,900'],
    ...['--remote-debugging-port=0', `--user-data-dir=${profile}`],
  ];
  browser = spawn(findChromium()!, [...flags, ...chromiumFlags], {
    detached: true,
    stdio: ['ignore', 'ignore', 'pipe'],
  });
  for await (const line of createInterface(browser.stderr!)) {
    const endpoint = /^DevTools listening on (.*)/.exec(line)?.[1];
    if (!endpoint) continue;
    const [context] = (await chromium.connectOverCDP(endpoint)).contexts();
    const page = await context.newPage();
    await page.goto(address);
    return page;
  }
  throw new Error('The browser did not start.');
}

/** Kills the browser with all its processes. */
async function crash(): Promise<void> {
  if (browser.exitCode !== null || browser.signalCode !== null) return;
  process.kill(-browser.pid!, 'SIGKILL');
  await once(browser, 'exit');
}

/** Returns the extensions and sizes of the autosaved files. A file may be replaced while they are listed. */
function autosavedFiles(page: Page): Promise<{ name: string; size: number }[]> {
  return page.evaluate(async () => {
    const root = await navigator.storage.getDirectory();
    const folder = await root.getDirectoryHandle('quavelle-autosave', { create: true });
    const files: File[] = [];
    for await (const handle of folder.values()) {
      const file = await (handle as FileSystemFileHandle).getFile().catch(() => null);
      if (file) files.push(file);
    }
    return files.map(({ name, size }) => ({ name: name.replace(/.*\./, ''), size }));
  });
}

/** Expects that another tab doesn't offer the unsaved files of a tab that is alive. */
async function expectNoOfferInOtherTab(page: Page): Promise<void> {
  const other = await page.context().newPage();
  await other.goto(page.url());
  await other.getByPlaceholder('Search commands').fill('Recover Unsaved');
  await other.keyboard.press('Enter');
  await expect(other.getByText('There are no autosaved files to recover.').first()).toBeVisible();
}

/** Recovers a file that must be the only one in the offer. */
async function recover(page: Page, name: string): Promise<void> {
  const offer = page.getByRole('dialog', { name: 'Recover Unsaved Audio' });
  await expect(offer.getByRole('checkbox')).toHaveAccessibleName(`Recover ${name}`);
  await offer.getByRole('button', { name: 'Discard' }).click();
  await page.getByRole('button', { name: 'Cancel' }).click();
  await offer.getByRole('button', { name: 'Recover', exact: true }).click();
}

test('an edited file can be recovered after a crash of the browser', async ({ baseURL }) => {
  test.slow();
  let page = await openWindow(baseURL!);
  await page.evaluate(() => localStorage.setItem('quavelle:prefs', '{"autosaveInterval":5}'));
  await page.reload();
  await page.getByText('New Audio File').click();
  await page.getByLabel('File Name:').fill('Interview');
  await page.keyboard.press('Enter');
  await page.getByRole('menuitem', { name: 'Edit', exact: true }).click();
  await page.getByRole('menuitem', { name: 'Insert', exact: true }).click();
  await page.getByRole('menuitem', { name: 'Silence...' }).click();
  await page.getByLabel('Duration:').fill('0:01.000');
  await page.keyboard.press('Enter');
  await expect(page).toHaveTitle('Interview * - Quavelle');
  const copy = [
    { name: 'json', size: expect.any(Number) },
    { name: '1', size: expect.any(Number) },
  ];
  await expect.poll(() => autosavedFiles(page)).toEqual(expect.arrayContaining(copy));

  await expectNoOfferInOtherTab(page);

  await crash();
  page = await openWindow(baseURL!);
  await recover(page, 'Interview');
  await expect(page).toHaveTitle('Interview * - Quavelle');
  await expect(page.locator('.status-bar')).toContainText('0:01.000');
});

test('a recording can be recovered after its storage was cleared and the browser crashed', async ({
  baseURL,
}) => {
  test.slow();
  let page = await openWindow(baseURL!);
  await page.getByRole('region', { name: 'Editor panel group' }).getByText('Record', { exact: true }).click();
  await page.getByLabel('File Name:').fill('Lecture');
  await page.getByLabel('Sample Rate:').selectOption('32000 Hz');
  await page.getByLabel('Channels:').selectOption('Mono');
  await page.keyboard.press('Enter');
  await expect(page.locator('.status-bar')).toContainText('Recording...');
  await expectNoOfferInOtherTab(page);
  await page.bringToFront();
  const devTools = await page.context().newCDPSession(page);
  const { origin } = new URL(baseURL!);
  await devTools.send('Storage.clearDataForOrigin', { origin, storageTypes: 'file_systems' });
  const copiedBytes = async () => (await autosavedFiles(page)).find(({ name }) => name === 'wav')?.size;
  await expect.poll(copiedBytes).toBeGreaterThan(5 * 32_000 * 4);

  await crash();
  page = await openWindow(baseURL!);
  await recover(page, 'Lecture');
  await expect(page).toHaveTitle('Lecture * - Quavelle');
  await expect(page.locator('.status-bar')).toContainText(/32000 Hz.*Mono.*0:(0[3-9]|[1-5]\d)\.\d{3}/);
});
