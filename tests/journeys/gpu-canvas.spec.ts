import { expect, test } from '@playwright/test';
import { chromiumFlags, findChromium } from '../../scripts/tools.js';

// Rasterizes canvases like a GPU.
const gpuFlags = ['--use-gl=angle', '--use-angle=swiftshader', '--enable-unsafe-swiftshader'];
test.use({
  viewport: { width: 1000, height: 700 },
  launchOptions: { executablePath: findChromium(), args: [...chromiumFlags, ...gpuFlags] },
});

test('a selection rectangle disappears from an empty session', async ({ page }) => {
  await page.goto('/');
  await page.keyboard.press('Control+n');
  await page.getByRole('button', { name: 'OK' }).press('Enter');
  const lanes = (await page.locator('canvas.overlay').boundingBox())!;
  const isBlank = () =>
    page.locator('canvas.overlay').evaluate((canvas: HTMLCanvasElement) => {
      const context = new OffscreenCanvas(canvas.width, canvas.height).getContext('2d')!;
      context.drawImage(canvas, 0, 0);
      return context.getImageData(0, 0, canvas.width, canvas.height).data.every((value) => value === 0);
    });
  for (let drag = 1; drag <= 3; drag++) {
    await page.mouse.move(lanes.x + 300, lanes.y + 170);
    await page.mouse.down();
    await page.mouse.move(lanes.x + 240 - drag, lanes.y + 190, { steps: 8 });
    expect(await isBlank()).toBe(false);
    await page.mouse.up();
    await expect.poll(isBlank).toBe(true);
  }
});
