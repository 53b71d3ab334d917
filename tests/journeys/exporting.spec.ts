import { crc32 } from 'node:zlib';
import { expect, type Page, test } from '@playwright/test';
import { hasTools, runTool } from '../../src/files/formats/test-tools';
import { utf8Text } from '../../src/files/formats/text';
import { exportFile, nextFileChooser } from './files';

/** Imports raw data with a constant value of 0.1. */
async function importConstant(page: Page, frames: number, channels: number): Promise<void> {
  const chooser = nextFileChooser(page);
  await page.getByRole('menuitem', { name: 'File', exact: true }).click();
  await page.getByRole('menuitem', { name: 'Import', exact: true }).click();
  await page.getByRole('menuitem', { name: 'Raw Data...' }).click();
  const buffer = Buffer.from(new Float32Array(frames * channels).fill(0.1).buffer);
  await (await chooser).setFiles({ name: 'tenth.raw', mimeType: 'application/octet-stream', buffer });
  await page.getByLabel('Sample Rate:').selectOption('48000 Hz');
  await page.getByLabel('Channels:').fill(String(channels));
  await page.getByLabel('Sample Type:').selectOption('32-bit float');
  await page.keyboard.press('Enter');
  await expect(page.locator('.status-bar')).toContainText(channels === 1 ? 'Mono' : 'Stereo');
}

test('a dithered 16-bit export is identical on all machines', async ({ page }) => {
  await page.goto('/');
  for (const [channels, triangular, shaped] of [
    [1, 0x19745236, 0x6afaa15b],
    [2, 0x205d82e3, 0x449f9c6f],
  ]) {
    await importConstant(page, 70000, channels);
    const checksum = async (dither: string) => {
      const file = await exportFile(page, { format: 'Wave PCM (*.wav)', bitDepth: '16-bit', dither });
      return crc32(file.subarray(-140000 * channels));
    };
    expect(await checksum('Triangular')).toBe(triangular);
    expect(await checksum('Triangular, Noise Shaped')).toBe(shaped);
    await expect(page.locator('.status-message')).toHaveText(/^Downloaded tenth.*\.wav$/);
  }
});

test.describe('other programs can read', () => {
  test.skip(!hasTools('flac', 'ffmpeg', 'opusinfo'));

  test('exports in compressed formats', async ({ page }) => {
    await page.goto('/');
    await importConstant(page, 48000, 2);
    runTool('flac', ['-t', '-s', 'IN'], await exportFile(page, { format: 'FLAC (*.flac)' }));
    const opus = await exportFile(page, { format: 'Ogg Opus (*.opus)' });
    const report = utf8Text(runTool('opusinfo', ['IN'], opus));
    expect(report).toContain('Playback length: 0m:01.000s');
    expect(report).not.toMatch(/warning|error/i);
    const mp3 = await exportFile(page, { format: 'MP3 Audio (*.mp3)' });
    for (const file of [opus, mp3]) {
      expect(runTool('ffmpeg', ['-i', 'IN', '-f', 'f32le', 'OUT'], file).length).toBe(48000 * 2 * 4);
    }
  });
});

test('a file that is converted and saved again opens with the new sample type', async ({ page }) => {
  const status = page.locator('.status-bar');
  await page.goto('/');
  await importConstant(page, 48000, 2);
  await page.keyboard.press('Control+Shift+S');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await expect(status).toContainText('Saved tenth.wav to ~/Quavelle in this browser');
  await page.keyboard.press('Shift+T');
  await page.getByLabel('Sample Rate:').fill('44100');
  await page.getByLabel('Channels:').selectOption('Mono');
  await page.getByLabel('Bit Depth:').selectOption('16');
  await page.getByRole('button', { name: 'OK' }).click();
  await expect(status).toContainText('44100 Hz • 16-bit • Mono');
  await page.keyboard.press('Control+s');
  await expect(page.locator('.status-message')).toHaveText('Saved tenth.wav');
  await page.keyboard.press('Alt+w');
  await expect(status).not.toContainText('Mono');

  await page.getByRole('menuitem', { name: 'File', exact: true }).click();
  await page.getByRole('menuitem', { name: 'Open Recent' }).click();
  await page.getByRole('menuitem', { name: 'tenth.wav' }).click();
  await expect(status).toContainText('44100 Hz • 16-bit • Mono');
  await expect(status).toContainText('0:01.000');
});
