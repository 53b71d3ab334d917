import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../styles/base.css';
import { App } from '../../core/app';
import { Prefs } from '../../core/prefs';
import { AudioEngine } from '../../engine/engine';
import { createFavoritesPanel } from './panel';
import { addFavorite, listFavorites } from './store';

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

test.each([300, 900])('a panel of %i px and the editor show the whole ranges of steps', async (width) => {
  await page.viewport(1000, 700);
  const app = new App(new AudioEngine(), new Prefs(null));
  const range = { start: 0, end: 36_000_000, length: 36_000_000, rate: 8000 };
  const step = { type: 'command', command: 'fx.invert' } as const;
  const steps = (['relative', 'absolute'] as const).map((mode) => ({ ...step, select: { ...range, mode } }));
  addFavorite(app.prefs, { name: 'Recorded', action: { type: 'sequence', steps } });
  const panel = createFavoritesPanel(app);
  panel.el.style.width = `${width}px`;
  document.body.replaceChildren(panel.el);
  panel.show!();
  await userEvent.click(page.getByRole('row', { name: 'Recorded' }));
  await userEvent.click(page.getByRole('button', { name: 'Edit favorite' }));
  const dialog = page.getByRole('dialog', { name: 'Edit Favorite' });
  await expect.element(dialog).toBeVisible();
  const cells = [...document.querySelectorAll('.details td, .step-editor td')];
  const truncated = cells.filter(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth);
  await userEvent.click(dialog.getByRole('button', { name: 'Cancel' }));
  expect([cells.length, truncated]).toEqual([20, []]);
});
