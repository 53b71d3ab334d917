import { expect, test } from '@playwright/test';

test('History dragged to the left edge of Levels stays there until the workspace is reset', async ({ page }) => {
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
