import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import type { AudioDocument } from '../../audio/audio-document';
import { createEditorApp, runWithDialog } from './test-app';

test('a new file has the chosen sample type, which becomes the default', async () => {
  const app = createEditorApp();
  await runWithDialog(app, 'file.newAudio', async () => {
    await page.getByLabelText('File Name:').fill('  ');
    await page.getByLabelText('Sample Rate:').selectOptions('96000 Hz');
    await page.getByLabelText('Channels:').selectOptions('Mono');
    await page.getByLabelText('Bit Depth:').selectOptions('24');
  });
  const { name, sampleRate, channelCount, info, dirty } = app.active as AudioDocument;
  expect([name, sampleRate, channelCount, info.bitDepth, dirty]).toEqual(['Untitled', 96000, 1, 24, false]);
  expect([app.prefs.get('defaultRate'), app.prefs.get('defaultChannels')]).toEqual([96000, 1]);
});
