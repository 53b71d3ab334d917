import { expect, test } from 'vitest';
import { AudioDocument } from '../../audio/audio-document';
import { createEditorApp } from './test-app';

test('commands enable and disable single channels, except in mono files', async () => {
  const app = createEditorApp();
  const file = app.addDocument(AudioDocument.blank());
  await app.commands.run('channel.left');
  expect(file.selection.channels).toEqual([false, true]);
  expect(app.commands.isEnabled('channel.center')).toBe(false);
  await app.commands.run('channel.all');
  expect(file.selection.channels).toEqual([true, true]);
  app.addDocument(AudioDocument.blank({ channels: 1 }));
  expect(['channel.left', 'channel.all'].map((id) => app.commands.isEnabled(id))).toEqual([false, false]);
});
