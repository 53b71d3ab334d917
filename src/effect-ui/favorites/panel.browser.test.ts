import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { App } from '../../core/app';
import { Prefs } from '../../core/prefs';
import { AudioEngine } from '../../engine/engine';
import { createFavoritesPanel } from './panel';
import { listFavorites } from './store';

test('Delete asks once before it removes a favorite, and focuses the next one', async () => {
  const app = new App(new AudioEngine(), new Prefs(null));
  const panel = createFavoritesPanel(app);
  document.body.replaceChildren(panel.el);
  panel.show!();
  const [first, second, third] = listFavorites(app.prefs);
  const row = (name: string) => page.getByRole('row', { name });
  const dialog = page.getByRole('dialog', { name: 'Delete Favorite' });
  await userEvent.click(row(second.name));
  await userEvent.keyboard('{Delete}{Delete}');
  await userEvent.click(dialog.getByRole('button', { name: 'Cancel' }));
  await expect.element(dialog).not.toBeInTheDocument();
  expect(listFavorites(app.prefs)[1].id).toBe(second.id);
  await userEvent.keyboard('{Delete}');
  await expect.element(dialog).toBeVisible();
  // The panel is redrawn while the confirmation is open.
  app.emit('favorites');
  await new Promise(requestAnimationFrame);
  await userEvent.click(dialog.getByRole('button', { name: 'Delete' }));
  await expect.poll(() => document.activeElement?.textContent).toContain(third.name);
  expect(listFavorites(app.prefs)[0].id).toBe(first.id);
  expect(listFavorites(app.prefs)[1].id).toBe(third.id);
});
