import { gzipSync } from 'node:zlib';
import { type CDPSession, expect, test } from '@playwright/test';
import { buildWavHeader } from '../../src/files/formats/wav-writer';
import { nextFileChooser } from './files';

test('the program starts from one small script without errors, and is idle afterwards', async ({ page }) => {
  const errors: string[] = [];
  page.on('pageerror', (error) => errors.push(error.message));
  await page.addInitScript(countWork);
  await page.goto('/');
  await expect(page.locator('.status-message')).toHaveText(/Launched in \d+\.\d\d seconds/);
  await expect(page).toHaveTitle('Quavelle');
  const first = await page
    .locator('script[type="module"]')
    .evaluate((script: HTMLScriptElement) => script.src);
  const script = await (await page.request.get(first)).body();
  expect(gzipSync(script).length).toBeLessThan(260_000);

  await expect.poll(() => page.evaluate(workWithin, 500)).toBe(0);
  expect(await page.evaluate(() => navigator.serviceWorker.getRegistrations())).toEqual([]);
  expect(errors).toEqual([]);
});

test('a new version of the page never runs cached scripts of an old one', async ({ request }) => {
  const html = await (await request.get('/')).text();
  const scripts = Array.from(html.matchAll(/<script.* src="(.*?)"/g), ([, src]) => src);
  const hashedName = expect.stringMatching(/^\.\/assets\/[a-z-]+-[\w-]{8}\.js$/);
  // The bridge to the Android host, the storage and the program.
  expect(scripts).toEqual([hashedName, hashedName, hashedName]);
});

/** Counts the timers and animation frames that the page requests. */
function countWork() {
  const counted = window as unknown as Record<string, (...args: unknown[]) => unknown> & { work: number };
  counted.work = 0;
  for (const name of ['requestAnimationFrame', 'setTimeout', 'setInterval']) {
    const original = counted[name];
    counted[name] = (...args) => {
      counted.work++;
      return original.apply(window, args);
    };
  }
}

async function workWithin(ms: number) {
  const counted = window as unknown as { work: number };
  await new Promise((resolve) => setTimeout(resolve, 1));
  const before = counted.work;
  await new Promise((resolve) => setTimeout(resolve, ms));
  return counted.work - before - 1;
}

test('a dropped file opens, and the window shows its format and whether it has changed', async ({ page }) => {
  const header = buildWavHeader({ sampleRate: 48000, channels: 2, frames: 48000, bitDepth: 24 });
  await page.goto('/');
  const dataTransfer = await page.evaluateHandle(
    (bytes) => {
      const transfer = new DataTransfer();
      transfer.items.add(new File([new Uint8Array(bytes), new Uint8Array(288000)], 't.wav'));
      return transfer;
    },
    [...header],
  );
  await page.getByRole('main').dispatchEvent('drop', { dataTransfer });
  await expect(page).toHaveTitle('t.wav - Quavelle');
  await expect(page.locator('.status-bar')).toContainText(
    '48000 Hz • 24-bit • Stereo' + '281.3 KB' + '0:01.000',
  );
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Delete');
  await expect(page).toHaveTitle('t.wav * - Quavelle');
});

test('a command can be found by its name, and HTML in the name of a file is not executed', async ({
  page,
}) => {
  await page.goto('/');
  const search = page.getByPlaceholder('Search commands');
  await search.fill('xyz');
  await expect(page.getByRole('menuitem', { name: 'No matching commands' })).toBeDisabled();
  await search.fill('audio file');
  await search.press('Enter');
  await page.getByRole('textbox', { name: 'Name' }).fill('<img src=x onerror=alert(1)>');
  await page.keyboard.press('Enter');
  await expect(page).toHaveTitle('<img src=x onerror=alert(1)> - Quavelle');
  await expect(page.getByRole('tab', { name: 'Editor: <img src=x onerror=alert(1)>' })).toBeVisible();
  await expect(page.locator('.status-bar')).toContainText('48000 Hz • 32-bit (float) • Stereo');
});

test.describe('on a phone', () => {
  test.use({ viewport: { width: 390, height: 844 }, hasTouch: true });

  test('all menus are behind one button', async ({ page }) => {
    await page.goto('/');
    await expect(page.getByRole('menubar')).toBeHidden();
    await expect(page.locator('.status-bar')).toBeHidden();
    await page.getByRole('button', { name: 'Menu', exact: true }).tap();
    await page.getByRole('menuitem', { name: 'View' }).tap();
    await page.getByRole('menuitem', { name: 'Theme' }).tap();
    await page.getByRole('menuitemcheckbox', { name: 'Light' }).tap();
    await expect(page.locator('html')).toHaveAttribute('data-theme-resolved', 'light');
  });

  test('rotating it twice restores the active panel', async ({ page }) => {
    await page.goto('/');
    const markers = page.getByRole('tab', { name: 'Markers' });
    await markers.tap();
    await page.setViewportSize({ width: 844, height: 390 });
    await expect(markers).toHaveAttribute('aria-selected', 'false');
    await page.setViewportSize({ width: 390, height: 844 });
    await expect(markers).toHaveAttribute('aria-selected', 'true');
  });

  test('no button of the waveform editor is covered in landscape orientation', async ({ page }) => {
    await page.setViewportSize({ width: 844, height: 390 });
    await page.goto('/');
    await page.keyboard.press('Alt+Shift+N');
    await page.keyboard.press('Enter');
    await page.getByRole('button', { name: 'Add cue marker' }).tap();
    for (const button of await page.locator('.waveform-view button:visible').all()) {
      await button.tap({ trial: true });
    }
  });

  test('the focused panel fills the space above the virtual keyboard', async ({ page }) => {
    await page.goto('/');
    await page.getByRole('tab', { name: 'Media Browser' }).tap();
    const search = page.getByLabel('Search this folder');
    await search.tap();
    await page.setViewportSize({ width: 390, height: 440 });
    await expect(page.getByRole('button', { name: 'New Audio File' })).toBeHidden();
    await expect(search).toBeInViewport();
    // The tap closes the keyboard, and must still select its target.
    const folder = page.getByRole('treeitem', { name: 'Imports' });
    await folder.tap();
    await expect(folder).toHaveAttribute('aria-selected', 'true');
    await page.setViewportSize({ width: 390, height: 844 });
    await expect(page.getByRole('button', { name: 'New Audio File' })).toBeVisible();
  });

  test('a tablet that was rotated with an open virtual keyboard restores its layout when the keyboard closes', async ({
    page,
  }) => {
    await page.setViewportSize({ width: 820, height: 1180 });
    await page.goto('/');
    await page.getByPlaceholder('Search files').tap();
    await page.setViewportSize({ width: 1180, height: 440 });
    await expect(page.locator('html')).toHaveAttribute('data-low');
    await page.setViewportSize({ width: 1180, height: 820 });
    await expect(page.locator('html')).not.toHaveAttribute('data-low');
  });
});

test.describe('gestures on a phone', () => {
  test.use({ viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true });

  test('a pinch on the waveform zooms out a page that was zoomed in', async ({ page }) => {
    await page.goto('/');
    await page.getByRole('button', { name: 'New Audio File' }).tap();
    await page.getByRole('button', { name: 'OK' }).tap();
    await expect(page.locator('.lanes')).toBeVisible();
    const browser = await page.context().newCDPSession(page);
    await browser.send('Emulation.setPageScaleFactor', { pageScaleFactor: 2 });
    await expect(page.locator('html')).toHaveAttribute('data-zoomed');
    await moveFingers(browser, 360, [10, 190], [85, 115]);
    await expect(page.locator('html')).not.toHaveAttribute('data-zoomed');
  });

  test('a swipe over the track headers does not go back to the previous page', async ({ page }) => {
    await page.goto('/');
    await page.getByRole('button', { name: 'New Multitrack Session' }).tap();
    await page.getByRole('button', { name: 'OK' }).tap();
    const { y } = (await page.getByRole('textbox', { name: 'Track name' }).first().boundingBox())!;
    await moveFingers(await page.context().newCDPSession(page), y + 5, [60], [330]);
    await expect(page.waitForURL('about:blank', { timeout: 2000 })).rejects.toThrow('Timeout');
  });
});

test.describe('on a phone in landscape orientation', () => {
  test.use({ viewport: { width: 844, height: 390 }, hasTouch: true, deviceScaleFactor: 2 });

  test('the waveform stays complete while a message covers its lower end', async ({ page }) => {
    await page.goto('/');
    const loud = Buffer.alloc(44 + 96_000, new Uint8Array([255, 127, 0, 128]));
    loud.set(buildWavHeader({ sampleRate: 48_000, channels: 1, frames: 48_000, bitDepth: 16 }));
    const chooser = nextFileChooser(page);
    await page.getByRole('button', { name: 'Open', exact: true }).tap();
    await (await chooser).setFiles({ name: 'loud.wav', mimeType: '', buffer: loud });
    await expect(page.locator('.status-bar')).toContainText('Opened in');
    const { x, y } = (await page.locator('.lanes').boundingBox())!;
    // Of the whole window, since a clipped screenshot is drawn without the message.
    const image = [...(await page.screenshot())];
    const colors = await page.evaluate(readPixels, {
      image,
      x: 2 * x + 100,
      heights: [2 * y + 20, 2 * y + 120],
    });
    expect(colors[0]).toEqual(colors[1]);
  });

  test('menus avoid the camera and the home indicator', async ({ page }) => {
    await page.goto('/');
    const insets = { left: 47, right: 47, bottom: 21 };
    await (await page.context().newCDPSession(page)).send('Emulation.setSafeAreaInsetsOverride', { insets });
    await page.getByRole('button', { name: 'All panels in this group' }).tap();
    const { x, y, width, height } = (await page.getByRole('menu').boundingBox())!;
    expect(x + width).toBeLessThanOrEqual(844 - 47);
    expect(y + height).toBeLessThanOrEqual(390 - 21);
  });
});

test.describe('on a tablet', () => {
  test.use({ viewport: { width: 900, height: 700 }, hasTouch: true });

  test('a saved file is visible in the Media Browser', async ({ page }) => {
    await page.goto('/');
    await page.getByRole('button', { name: 'New Audio File' }).first().tap();
    await page.keyboard.press('Enter');
    await page.keyboard.press('Control+s');
    await page.getByRole('button', { name: 'Save', exact: true }).press('Enter');
    await expect(page.locator('.status-message')).toContainText('Saved');
    await page.getByRole('menuitem', { name: 'Window' }).tap();
    await page.getByRole('menuitemcheckbox', { name: 'Media Browser' }).tap();
    await expect(page.locator('.media-browser').getByText('Untitled.wav')).toBeInViewport({ ratio: 1 });
  });
});

/** Moves one or more fingers horizontally, each from its start to its end. */
async function moveFingers(browser: CDPSession, y: number, starts: number[], ends: number[]) {
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', xs: number[]) =>
    browser.send('Input.dispatchTouchEvent', { type, touchPoints: xs.map((x, id) => ({ x, y, id })) });
  const steps = 15;
  await touch('touchStart', starts);
  for (let step = 1; step <= steps; step++) {
    const positions = starts.map((start, i) => start + ((ends[i] - start) * step) / steps);
    await touch('touchMove', positions);
  }
  await touch('touchEnd', []);
}

/** Returns the colours of a PNG image at some heights. */
async function readPixels({ image, x, heights }: { image: number[]; x: number; heights: number[] }) {
  const bitmap = await createImageBitmap(new Blob([new Uint8Array(image)]));
  const context = new OffscreenCanvas(bitmap.width, bitmap.height).getContext('2d')!;
  context.drawImage(bitmap, 0, 0);
  return heights.map((y) => [...context.getImageData(x, y, 1, 1).data]);
}
