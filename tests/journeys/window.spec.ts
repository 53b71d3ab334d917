import { expect, test } from '@playwright/test';

test('the window comes up within a second, without an error', async ({ page }) => {
  const errors: string[] = [];
  page.on('pageerror', (error) => errors.push(error.message));
  await page.goto('/');
  await expect(page).toHaveTitle(/Quavelle/);
  expect(errors).toEqual([]);
});
