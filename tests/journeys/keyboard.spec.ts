import { expect, type Page, test } from '@playwright/test';
import { buildWavHeader } from '../../src/files/formats/wav-writer';
import { nextFileChooser } from './files';

/** Presses a key and waits for its announcement to screen readers. */
async function pressAndExpectAnnouncement(page: Page, key: string, words: string): Promise<void> {
  await page.keyboard.press(key);
  await expect(page.locator('#live-region')).toHaveText(words);
}

test('a file can be opened, cut, marked, saved and closed with keys and a screen reader', async ({
  page,
}) => {
  const content = Buffer.alloc(44 + 480000 * 2, 64);
  content.set(buildWavHeader({ sampleRate: 48000, channels: 1, frames: 480000, bitDepth: 16 }));
  await page.goto('/');
  const chooser = nextFileChooser(page);
  await page.locator('.editor-stage').getByRole('button', { name: 'Open' }).press('Enter');
  await (await chooser).setFiles({ name: 'Talk.wav', mimeType: '', buffer: content });
  const waveform = page.getByRole('application', { name: 'Waveform of Talk.wav' });
  await expect(waveform).toBeFocused();

  await page.keyboard.press('F6');
  await expect(page.getByRole('menuitem', { name: 'File' })).toBeFocused();
  await page.keyboard.press('F6');
  await expect(waveform).toBeFocused();

  await page.keyboard.press('Control+j');
  await expect(page.getByLabel('Time:')).toBeFocused();
  await page.keyboard.type('2');
  await pressAndExpectAnnouncement(page, 'Enter', 'Playhead 0:02.000');
  await pressAndExpectAnnouncement(page, 'i', 'Selection 0:02.000 to 0:10.000');
  await pressAndExpectAnnouncement(page, 'Control+x', 'Cut');
  await pressAndExpectAnnouncement(page, 'Control+z', 'Undo Cut');
  await pressAndExpectAnnouncement(page, 'm', 'Add Marker');
  await page.keyboard.press('/');
  await expect(page.getByLabel('Name:')).toBeFocused();
  await page.keyboard.type('Question');
  await pressAndExpectAnnouncement(page, 'Enter', 'Rename Marker');
  await expect(waveform).toBeFocused();

  await page.keyboard.press('Control+Shift+s');
  await expect(page.getByLabel('File Name:')).toBeFocused();
  await page.keyboard.type('Answer.wav');
  await pressAndExpectAnnouncement(page, 'Enter', 'Saved Answer.wav to ~/Quavelle in this browser');
  await page.keyboard.press('Alt+w');
  await expect(page.locator('.editor-stage').getByRole('button', { name: 'Open' })).toBeFocused();
});

test('keys select workspaces and commands without losing the focus', async ({ page }) => {
  await page.goto('/');
  const tabs = page.getByRole('tablist', { name: 'Workspaces' });
  await tabs.getByRole('tab', { name: 'Default' }).focus();
  await page.keyboard.press('ArrowRight');
  await expect(tabs.getByRole('tab', { name: 'Film Editing', selected: true })).toBeFocused();

  await page.getByRole('searchbox', { name: 'Search commands' }).focus();
  await page.keyboard.type('about quavell');
  await pressAndExpectAnnouncement(page, 'e', 'About Quavelle');
  await page.keyboard.press('Enter');
  await expect(page.getByRole('dialog', { name: 'About Quavelle' })).toBeVisible();
});
