import { expect, test } from '@playwright/test';

test('History dragged to the left edge of Levels stays there until the workspace is reset', async ({
  page,
}) => {
  await page.goto('/');
  const bottomRow = () =>
    page.evaluate(() => {
      const row = JSON.parse(localStorage['quavelle:prefs']).layouts.Default.c[1].c[1];
      return { weights: row.s, panels: row.c.map(({ tabs }: { tabs: string[] }) => tabs.join()) };
    });
  const left = async (name: string) =>
    (await page.getByRole('region', { name: `${name} panel group` }).boundingBox())!.x;

  await page
    .getByRole('tab', { name: 'History' })
    .dragTo(page.getByRole('region', { name: 'Levels panel group' }), { targetPosition: { x: 12, y: 60 } });
  const arranged = { weights: [550, 550, 365], panels: ['history', 'levels', 'selection'] };
  expect(await bottomRow()).toEqual(arranged);
  expect(await left('History')).toBeLessThan(await left('Levels'));

  await page.reload();
  expect(await left('History')).toBeLessThan(await left('Levels'));
  await page.getByRole('button', { name: 'Default workspace menu' }).click();
  await page.getByRole('menuitem', { name: 'Reset to Saved Layout' }).click();
  expect(await bottomRow()).toEqual({ weights: [1100, 365], panels: ['levels', 'selection'] });
});

test('a marker can be renamed during a recording', async ({ page }) => {
  await page.goto('/');
  await page.keyboard.press('Shift+Space');
  await page.getByRole('dialog').getByRole('button', { name: 'Record' }).click();
  const record = page.getByRole('button', { name: 'Record (Shift+Space)' });
  await expect(record).toHaveAttribute('aria-pressed', 'true');
  await page.getByRole('tab', { name: 'Markers' }).click();
  await page.getByRole('button', { name: 'Add Cue Marker (M)' }).click();
  const markers = page.getByRole('grid', { name: 'Markers' });
  await markers.getByText('Marker 01').dblclick();
  await page.keyboard.type('The second verse', { delay: 50 });
  await page.keyboard.press('Enter');
  await expect(markers.getByText('The second verse')).toBeVisible();
  await expect(record).toHaveAttribute('aria-pressed', 'true');
  await page.getByRole('button', { name: 'Stop', exact: true }).click();
  await expect(page.getByText(/^Recorded \d+\.\d seconds$/).first()).toBeVisible();
  await expect(markers.getByText('The second verse')).toBeVisible();
});

test('the video can enter fullscreen mode before its panel was ever open', async ({ page }) => {
  await page.goto('/');
  await page.keyboard.press('Alt+`');
  await expect.poll(() => page.evaluate(() => document.fullscreenElement?.textContent)).toContain('No video');
});
