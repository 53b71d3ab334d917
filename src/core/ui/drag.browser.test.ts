import { expect, test, vi } from 'vitest';
import { onDrag } from './drag';
import { buildElement } from './element';
import { drag } from './test-pointer';

test('a drag follows the main button only', async () => {
  const handle = buildElement('div', { style: { height: '20px' } });
  document.body.append(handle);
  const move = vi.fn();
  onDrag(handle, () => ({ move }));
  await drag(handle, [5, 5], [15, 5], { button: 'right' });
  expect(move).not.toHaveBeenCalled();
  await drag(handle, [5, 5], [15, 5]);
  expect(move).toHaveBeenCalledOnce();
  handle.remove();
});
