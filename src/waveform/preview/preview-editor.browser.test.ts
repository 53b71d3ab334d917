import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { getEffect } from '../../effects/registry';
import { createChannel } from '../commands/test-app';
import { createEditorOnPage, showAudio } from '../view/test-view';

test('the preview opens by itself for an effect that changes the length, and follows view and selection', async () => {
  const app = await createEditorOnPage();
  const rate = 48000;
  const { doc, view } = await showAudio(app, [
    createChannel(4 * rate, (i) => (i < rate || i >= 3 * rate ? 0.5 * Math.sin(i / 20) : 0)),
  ]);
  const strip = page.getByRole('region', { name: 'Preview Editor' });
  const status = strip.getByRole('status');
  const attempt = (id: string) => app.emit('effect-values', { def: getEffect(id)!, values: {}, doc });

  attempt('amplify');
  await expect.element(strip).not.toBeInTheDocument();
  app.prefs.set('previewAutoMode', 'any');
  await expect.element(strip.getByText('Amplify')).toBeVisible();
  app.prefs.set('previewAutoMode', 'length');
  await expect.element(strip).not.toBeInTheDocument();

  attempt('deleteSilence');
  await expect.element(status).toHaveTextContent(/^Length -0:01.7/);
  const picture = strip.element().querySelector('canvas')!.getBoundingClientRect();
  const lanes = view.surface.getBoundingClientRect();
  expect([picture.left, picture.width]).toEqual([lanes.left, lanes.width]);
  doc.setSelection(0, rate / 2);
  await expect.element(status).toHaveTextContent(/^$/);
  doc.setView(2 * rate, 3 * rate);
  await expect.element(status).toHaveTextContent('Nothing to preview here.');

  app.emit('effect-values', null);
  await expect.element(strip).not.toBeInTheDocument();
});
