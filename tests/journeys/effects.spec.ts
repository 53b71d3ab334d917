import { expect, test } from '@playwright/test';
import { buildWavHeader } from '../../src/files/formats/wav-writer';
import { exportFile, openFile } from './files';

test('an effect can be previewed, applied and exported', async ({ page }) => {
  const frames = 96_000;
  const sine = Float32Array.from({ length: frames }, (_, i) => 0.25 * Math.sin(i / 20));
  const header = buildWavHeader({ sampleRate: 48000, channels: 1, frames, bitDepth: 32 });
  await page.goto('/');
  await openFile(page, 'sine.wav', new Uint8Array([...header, ...new Uint8Array(sine.buffer)]));

  await page.getByRole('menuitem', { name: 'Effects', exact: true }).click();
  await page.getByRole('menuitem', { name: 'Amplitude and Compression' }).click();
  await page.getByRole('menuitem', { name: 'Amplify...' }).click();
  const dialog = page.getByRole('dialog', { name: 'Effect - Amplify' });
  await dialog.getByRole('button', { name: 'Preview', exact: true }).click();
  await dialog.getByRole('combobox', { name: 'Presets' }).selectOption('+10 dB Boost');
  const output = page.getByRole('meter', { name: 'Output level' });
  await expect.poll(async () => Number(await output.getAttribute('aria-valuenow'))).toBeGreaterThan(-4);
  await dialog.getByRole('button', { name: 'Apply' }).click();
  await expect(page.locator('.status-bar')).toContainText('Amplify applied');

  const file = await exportFile(page, { format: 'Wave PCM (*.wav)' });
  const exported = new Float32Array(file.slice(-frames * 4).buffer);
  exported.subarray(0, 100).forEach((sample, i) => expect(sample).toBeCloseTo(sine[i] * 10 ** 0.5, 5));
});
