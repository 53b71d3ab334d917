import { expect, test } from '@playwright/test';
import { buildWavHeader } from '../../src/files/formats/wav-writer';
import { exportFile, openFile } from './files';

test('files can be converted, saved and opened while the server is offline', async ({ context, page }) => {
  const header = buildWavHeader({ sampleRate: 48000, channels: 1, frames: 4800, bitDepth: 16 });
  await page.goto('/');
  await openFile(page, 'take.wav', new Uint8Array([...header, ...new Uint8Array(9600)]));
  await context.setOffline(true);
  await page.keyboard.press('Shift+T');
  await page.getByLabel('Channels:').selectOption('Stereo');
  await page.getByRole('button', { name: 'OK' }).click();
  await expect(page.locator('.status-bar')).toContainText('Stereo');
  expect((await exportFile(page, { format: 'Wave PCM (*.wav)' })).length).toBeGreaterThan(19200);
  const mp3 = await exportFile(page, { format: 'MP3 Audio (*.mp3)' });
  expect(mp3.length).toBeGreaterThan(1000);
  await openFile(page, 'take.mp3', mp3);
});

test('resampled and large files open and play while the server is offline', async ({ context, page }) => {
  const makeFile = (sampleRate: number, frames: number) => {
    const file = new Uint8Array(44 + 4 * frames);
    file.set(buildWavHeader({ sampleRate, channels: 2, frames, bitDepth: 16 }));
    return file;
  };
  const time = page.getByRole('button', { name: 'Playhead time' });
  await page.goto('/');
  await page.waitForLoadState('networkidle');
  await context.setOffline(true);
  for (const [name, file] of [
    ['fast.wav', makeFile(96000, 960_000)],
    ['long.wav', makeFile(44100, 2_500_000)],
  ] as const) {
    await openFile(page, name, file);
    await page.keyboard.press('Space');
    await expect(time).not.toHaveText('0:00.000');
    await page.keyboard.press('Space');
  }
});
