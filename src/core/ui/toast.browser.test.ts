import { expect, test } from 'vitest';
import { buildElement } from './element';
import { announce, showToast } from './toast';

test('errors are not repeated in the live region, which announces the same notice again', async () => {
  const region = buildElement('div#live-region');
  document.body.append(region);
  const toast = showToast('<b>Could not open</b>', { error: true });
  expect(toast.textContent).toBe('<b>Could not open</b>');
  expect(toast.getAttribute('role')).toBe('alert');
  announce('Saved');
  await expect.poll(() => region.textContent).toBe('Saved');
  announce('Saved');
  expect(region.textContent).toBe('');
  await expect.poll(() => region.textContent).toBe('Saved');
});

test('a repeated notice replaces the earlier one, even if the browser has translated it', () => {
  const toast = showToast('No markers');
  toast.firstElementChild!.textContent = 'Keine Marker';
  const repeated = showToast('No markers');
  expect([toast.isConnected, repeated.isConnected]).toEqual([false, true]);
});
