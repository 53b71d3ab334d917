import { expect, test } from '@playwright/test';
import { hasTools, runTool } from '../../src/files/formats/test-tools';
import { buildWavHeader } from '../../src/files/formats/wav-writer';
import { openFile } from './files';

test('compressed files open at their own sample rate', async ({ page }) => {
  test.skip(!hasTools('ffmpeg'), 'needs ffmpeg');
  const make = (rate: number, ...format: string[]) =>
    runTool('ffmpeg', ['-f', 'lavfi', '-i', `anoisesrc=r=${rate}:d=2`, '-ac', '2', ...format, 'OUT']);
  await page.goto('/');
  const facts = page.locator('.status-bar');
  await openFile(page, 'a.aac', make(44100, '-c:a', 'aac', '-b:a', '320k', '-f', 'adts'));
  await expect(facts).toContainText('44100 Hz');
  // The index is after the audio in this file.
  await openFile(page, 'a.m4a', make(44100, '-c:a', 'aac', '-b:a', '320k', '-f', 'ipod'));
  await expect(facts).toContainText('44100 Hz');
  await openFile(page, 'a.flac', make(96000, '-f', 'flac'));
  await expect(facts).toContainText('96000 Hz');
  await expect(facts).toContainText('0:02.000');
});

test('a damaged M4A file keeps its length and shows a notice', async ({ page }) => {
  test.skip(!hasTools('ffmpeg'), 'needs ffmpeg');
  const noise = ['-f', 'lavfi', '-i', 'anoisesrc=r=48000:d=30'];
  const file = runTool('ffmpeg', [...noise, '-c:a', 'aac', '-f', 'ipod', 'OUT']);
  file.fill(255, file.length / 2, file.length / 2 + 2000);
  await page.goto('/');
  await openFile(page, 'take.m4a', file);
  const notice = '"take.m4a" is damaged. What could not be read is silent.';
  await expect(page.getByRole('status').filter({ hasText: notice })).toBeVisible();
  await expect(page.locator('.status-bar')).toContainText('0:30.000');
});

test('a recent file can be reopened after a reload, and HTML in its name is not executed', async ({
  page,
}) => {
  const requests: string[] = [];
  page.on('request', (request) => requests.push(request.url()));
  const name = '<img src=x onerror=alert(1)>.wav';
  const header = buildWavHeader({ sampleRate: 48000, channels: 1, frames: 4800, bitDepth: 16 });
  await page.goto('/');
  await openFile(page, name, new Uint8Array([...header, ...new Uint8Array(9600)]));
  await page.reload();
  await page.getByRole('menuitem', { name: 'File', exact: true }).click();
  await page.getByRole('menuitem', { name: 'Open Recent', exact: true }).click();
  await page.getByRole('menuitem', { name, exact: true }).click();
  await expect(page).toHaveTitle(`${name} - Quavelle`);
  await expect(page.getByRole('tab', { name: `Editor: ${name}` })).toBeVisible();
  expect(requests.filter((url) => url.endsWith('/x'))).toEqual([]);
});

test('Space plays a file as soon as it is open', async ({ page }) => {
  const header = buildWavHeader({ sampleRate: 48000, channels: 1, frames: 480_000, bitDepth: 16 });
  await page.goto('/');
  await openFile(page, 'take.wav', new Uint8Array([...header, ...new Uint8Array(960_000)]));
  await page.keyboard.press('Space');
  await expect(page.getByRole('button', { name: 'Stop', exact: true })).toBeEnabled();
});
