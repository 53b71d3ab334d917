import { readFileSync } from 'node:fs';
import { expect, type FileChooser, type Page } from '@playwright/test';
import { buildWavHeader } from '../../src/files/formats/wav-writer';

const watchedPages = new WeakSet<Page>();

/**
 * Returns the next file chooser. Playwright only intercepts choosers while there is a listener, and starts with a
 * delay: a permanent listener makes sure that later ones aren't missed.
 */
export function nextFileChooser(page: Page): Promise<FileChooser> {
  if (!watchedPages.has(page)) page.on('filechooser', () => {});
  watchedPages.add(page);
  return page.waitForEvent('filechooser');
}

/** Opens a file by the menu and waits until it is the active document. */
export async function openFile(page: Page, name: string, content: Uint8Array): Promise<void> {
  const chooser = nextFileChooser(page);
  await page.getByRole('menuitem', { name: 'File', exact: true }).click();
  await page.getByRole('menuitem', { name: /^Open\.\.\./ }).click();
  await (await chooser).setFiles({ name, mimeType: '', buffer: Buffer.from(content) });
  await expect(page).toHaveTitle(`${name} - Quavelle`);
}

/** Creates a mono file of two seconds. The value of sample i is i / 131072. */
export function rampFile(): { samples: Float32Array; content: Uint8Array<ArrayBuffer> } {
  const samples = Float32Array.from({ length: 96_000 }, (_, i) => i / 131_072);
  const header = buildWavHeader({ sampleRate: 48_000, channels: 1, frames: samples.length, bitDepth: 32 });
  return { samples, content: new Uint8Array([...header, ...new Uint8Array(samples.buffer)]) };
}

export interface ExportChoice {
  readonly format: string;
  readonly bitDepth?: string;
  readonly dither?: string;
}

/** Exports the open file by the dialog and returns the download. */
export async function exportFile(
  page: Page,
  { format, bitDepth, dither }: ExportChoice,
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
  // By key, since a second click within half a second in another dialog is ignored.
  await page.getByRole('button', { name: 'Export', exact: true }).press('Enter');
  return new Uint8Array(readFileSync(await (await download).path()));
}
