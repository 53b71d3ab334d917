import { readFileSync } from 'node:fs';
import { expect, type FileChooser, type Page } from '@playwright/test';
import { buildWavHeader } from '../../src/files/formats/wav-writer';

const watchedPages = new WeakSet<Page>();

/**
 * The file chooser that opens next. Playwright catches choosers only while somebody listens, and needs a moment to begin:
 * one listener that stays keeps it from losing those that follow.
 */
export function nextFileChooser(page: Page): Promise<FileChooser> {
  if (!watchedPages.has(page)) page.on('filechooser', () => {});
  watchedPages.add(page);
  return page.waitForEvent('filechooser');
}

/** Opens a file through the menu and waits until it is in front. */
export async function openFile(page: Page, name: string, content: Uint8Array): Promise<void> {
  const chooser = nextFileChooser(page);
  await page.getByRole('menuitem', { name: 'File', exact: true }).click();
  await page.getByRole('menuitem', { name: /^Open\.\.\./ }).click();
  await (await chooser).setFiles({ name, mimeType: '', buffer: Buffer.from(content) });
  await expect(page).toHaveTitle(`${name} - Quavelle`);
}

/** Two seconds of mono whose sample i is i / 131072. */
export function rampFile(): { samples: Float32Array; content: Uint8Array<ArrayBuffer> } {
  const samples = Float32Array.from({ length: 96_000 }, (_, i) => i / 131_072);
  const header = buildWavHeader({ sampleRate: 48_000, channels: 1, frames: samples.length, bitDepth: 32 });
  return { samples, content: new Uint8Array([...header, ...new Uint8Array(samples.buffer)]) };
}

export interface Wish {
  readonly format: string;
  readonly bitDepth?: string;
  readonly dither?: string;
}

/** Exports the open file through the dialog and answers with what arrives as a download. */
export async function exportFile(
  page: Page,
  { format, bitDepth, dither }: Wish,
): Promise<Uint8Array<ArrayBuffer>> {
  await page.keyboard.press('Control+Shift+E');
  await page.getByLabel('Location:').selectOption('This device (download)');
  await page.getByLabel('Format:', { exact: true }).selectOption(format);
  if (bitDepth) {
    await page.getByRole('button', { name: 'Change...' }).click();
    await page.getByLabel('Bit Depth:').selectOption(bitDepth);
    if (dither) await page.getByLabel('Dither:').selectOption(dither);
    await page.getByRole('button', { name: 'OK' }).click();
  }
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Export', exact: true }).click();
  return new Uint8Array(readFileSync(await (await download).path()));
}
