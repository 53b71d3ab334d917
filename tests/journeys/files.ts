import { readFileSync } from 'node:fs';
import { expect, type Page } from '@playwright/test';

/** Opens a file through the menu and waits until it is in front. */
export async function openFile(page: Page, name: string, content: Uint8Array): Promise<void> {
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('menuitem', { name: 'File', exact: true }).click();
  await page.getByRole('menuitem', { name: /^Open\.\.\./ }).click();
  await (await chooser).setFiles({ name, mimeType: '', buffer: Buffer.from(content) });
  await expect(page).toHaveTitle(`${name} - Quavelle`);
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
