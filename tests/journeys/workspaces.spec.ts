import { expect, test } from '@playwright/test';

test('the layout of panels survives narrow windows and a reload, until it is reset', async ({ page }) => {
  await page.goto('/');
  await page.getByRole('button', { name: 'All workspaces' }).click();
  await page.getByRole('menuitemcheckbox', { name: 'Classic' }).click();
  const panels = page.getByRole('region');
  const initial = await panels.count();
  await page.getByRole('button', { name: 'Time panel menu' }).click();
  await page.getByRole('menuitem', { name: 'Close Panel', exact: true }).click();
  await expect(panels).toHaveCount(initial - 1);

  const layouts = () =>
    page.evaluate(() => JSON.stringify(JSON.parse(localStorage['quavelle:prefs']).layouts));
  const own = await layouts();
  const layout = page.locator('html');
  for (const [width, mode] of [
    [1099, 'tablet'],
    [699, 'phone'],
    [1440, 'desktop'],
  ] as const) {
    await page.setViewportSize({ width, height: 800 });
    await expect(layout).toHaveAttribute('data-layout', mode);
  }
  expect(await layouts()).toBe(own);

  await page.reload();
  await expect(panels).toHaveCount(initial - 1);
  await page.getByRole('button', { name: 'Classic workspace menu' }).click();
  await page.getByRole('menuitem', { name: 'Reset to Saved Layout' }).click();
  await expect(panels).toHaveCount(initial);
});
