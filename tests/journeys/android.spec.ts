import { expect, test } from '@playwright/test';
import { nextFileChooser, rampFile } from './files';

test.use({ userAgent: 'Mozilla/5.0 OmbrixQuavelleAndroid' });

/**
 * Simulates the host: transfers its port and confirms all requests. `exported` is its response to the end of an export.
 */
function connectHost(): void {
  const { port1, port2 } = new MessageChannel();
  const host = Object.assign(window, {
    exported: { ok: false, error: 'The card is full' } as object,
    files: {},
  });
  const files: Record<string, { name: string; data: string }> = host.files;
  port2.onmessage = ({ data: text }) => {
    const { id, action, token, name, data } = JSON.parse(text);
    if (action === 'exportStart') files[token] = { name, data: '' };
    if (action === 'exportChunk') files[token].data += atob(data);
    const answer = action === 'exportFinish' ? host.exported : { ok: true };
    port2.postMessage(JSON.stringify({ id, ...answer }));
  };
  dispatchEvent(new MessageEvent('message', { data: 'OMBRIX_QUAVELLE_LOCAL_PORT', ports: [port1] }));
}

test('in the Android app, a file counts as saved once the host has stored it', async ({ page }) => {
  await page.goto('/');
  await page.evaluate(connectHost);
  await page.getByText('New Audio File').click();
  await page.getByLabel('File Name:').fill('Interview');
  await page.keyboard.press('Enter');
  await page.keyboard.press('m');
  await expect(page).toHaveTitle('Interview * - Quavelle');

  const saveToDevice = async () => {
    await page.keyboard.press('Control+Shift+S');
    await page.getByLabel('Location:').selectOption('This device (download)');
    // By key, since a second click within half a second in another dialog is ignored.
    await page.getByRole('button', { name: 'Save', exact: true }).press('Enter');
  };
  await saveToDevice();
  await expect(page.getByText('The card is full').first()).toBeVisible();
  await expect(page).toHaveTitle('Interview * - Quavelle');

  await page.evaluate(() => Object.assign(window, { exported: { ok: true } }));
  await saveToDevice();
  await expect(page).toHaveTitle('Interview.wav - Quavelle');
  const files = await page.evaluate(() => Object.values((window as unknown as { files: object }).files));
  expect(files.map(({ name, data }) => [name, data.slice(0, 4)])).toEqual([
    ['Interview.wav', 'RIFF'],
    ['Interview.wav', 'RIFF'],
  ]);
});

test('the Android app can open files without a user gesture in the page', async ({ page }) => {
  // Sent on load, since everything that Playwright does in the page later counts as a user gesture.
  await page.addInitScript(() => {
    addEventListener('load', () => __fabrinReceive({ event: 'command', command: 'file.open' }));
  });
  await page.goto('/');
  const chooser = nextFileChooser(page);
  await page.getByRole('button', { name: 'Choose...' }).click();
  const { content } = rampFile();
  await (await chooser).setFiles({ name: 'ramp.wav', mimeType: '', buffer: Buffer.from(content) });
  await expect(page).toHaveTitle('ramp.wav - Quavelle');
});
