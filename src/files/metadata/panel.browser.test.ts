import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { AudioDocument } from '../../audio/audio-document';
import { App } from '../../core/app';
import { Prefs } from '../../core/prefs';
import { AudioEngine } from '../../engine/engine';
import { nextFrame } from '../../panels/test-panels';
import { createMetadataPanel } from './panel';

test('what is too long stays to be shortened while other fields are filled in', async () => {
  const app = new App(new AudioEngine(), new Prefs(null));
  const file = app.addDocument(AudioDocument.blank({ name: 'Tape', seconds: 1 }));
  const panel = createMetadataPanel(app);
  document.body.append(panel.el);
  panel.show?.();
  await nextFrame();
  const description = page.getByLabelText('Description:').first();
  const long = 'River '.repeat(50);
  await userEvent.fill(description, long);
  await userEvent.fill(page.getByLabelText('Originator:', { exact: true }), 'Archive');
  await userEvent.tab();
  await nextFrame();
  await nextFrame();
  expect(file.state.meta).toEqual({ bextOriginator: 'Archive' });
  await expect.element(description).toHaveValue(long);
  app.addDocument(AudioDocument.blank({ name: 'Other', seconds: 1 }));
  await expect.element(description).toHaveValue('');
});
