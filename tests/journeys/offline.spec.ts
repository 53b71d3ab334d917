import { expect, test } from '@playwright/test';
import { buildWavHeader } from '../../src/files/formats/wav-writer';
import { exportFile, openFile } from './files';

test('work can still be converted, saved and opened when the server is gone', async ({ context, page }) => {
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
