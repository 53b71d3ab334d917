import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { getEffect } from '../../effects/registry';
import { createChannel } from '../commands/test-app';
import { createEditorOnPage, showAudio } from '../view/test-view';

test('the preview opens automatically for an effect that changes the length, and follows view and selection', async () => {
  const app = await createEditorOnPage();
  const rate = 48000;
  const { doc, view } = await showAudio(app, [
    createChannel(4 * rate, (i) => (i < rate || i >= 3 * rate ? 0.5 * Math.sin(i / 20) : 0)),
  ]);
  const strip = page.getByRole('region', { name: 'Preview Editor' });
  const status = strip.getByRole('status');
  const openEffect = (id: string) => app.emit('effect-values', { def: getEffect(id)!, values: {}, doc });

  openEffect('amplify');
  await expect.element(strip).not.toBeInTheDocument();
  app.prefs.set('previewAutoMode', 'any');
  await expect.element(strip.getByText('Amplify')).toBeVisible();
  app.prefs.set('previewAutoMode', 'length');
  await expect.element(strip).not.toBeInTheDocument();

  openEffect('deleteSilence');
  await expect.element(status).toHaveTextContent(/^Length -0:01.7/);
  const lanes = view.surface.getBoundingClientRect();
  const picture = () => strip.element().querySelector('canvas')?.getBoundingClientRect();
  await expect.poll(picture).toMatchObject({ left: lanes.left, width: lanes.width });
  doc.setSelection(0, rate / 2);
  await expect.element(status).toHaveTextContent(/^$/);
  doc.setView(2 * rate, 3 * rate);
  await expect.element(status).toHaveTextContent('Nothing to preview here.');

  app.emit('effect-values', null);
  await expect.element(strip).not.toBeInTheDocument();
});

test('closing the preview leaves the dialog of the effect open', async () => {
  const app = await createEditorOnPage();
  const { doc } = await showAudio(app, [createChannel(48000, () => 0)]);
  app.prefs.set('previewAutoMode', 'any');
  const strip = page.getByRole('region', { name: 'Preview Editor' });
  const openEffect = (id: string) => app.emit('effect-values', { def: getEffect(id)!, values: {}, doc });
  openEffect('amplify');
  const dialog = showDialog({
    title: 'Effect',
    body: buildElement('p'),
    buttons: [{ label: 'Apply', value: 1 }],
  });
  await strip.getByRole('button', { name: 'Hide the Preview Editor' }).click({ force: true });
  await expect.element(strip).not.toBeInTheDocument();
  await page.getByRole('button', { name: 'Apply' }).click();
  expect(await dialog).toBe(1);
  openEffect('reverb');
  await expect.element(strip).toBeVisible();
});
