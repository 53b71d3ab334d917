import { expect, test, vi } from 'vitest';
import { touch } from '../ui/test-pointer';
import { openMenuOnLongPress } from './long-press-menu';

test('a long press opens a context menu, and then doesn’t click', async () => {
  document.body.innerHTML =
    '<button>Track</button><button>Play</button><button role="slider">Volume</button>';
  const clicked = vi.fn();
  const asked = vi.fn((event: Event) => event.preventDefault());
  openMenuOnLongPress();
  const [track, play, volume] = document.querySelectorAll('button');
  for (const button of [track, play, volume]) button.addEventListener('click', clicked);
  for (const button of [track, volume]) button.addEventListener('contextmenu', asked);
  const rest = async (element: Element, ms: number, ...way: [number, number][]) => {
    await touch(element, 'touchStart', [5, 5]);
    for (const point of way) await touch(element, 'touchMove', point);
    await new Promise((resolve) => setTimeout(resolve, ms));
    await touch(element, 'touchEnd');
  };
  await rest(track, 800);
  await rest(volume, 800);
  await rest(track, 800, [30, 5]);
  expect(asked).toHaveBeenCalledOnce();
  expect(asked.mock.calls[0][0]).toMatchObject({ target: track, pointerType: 'touch' });
  clicked.mockClear();
  await rest(track, 800);
  expect(clicked).not.toHaveBeenCalled();
  await rest(play, 800);
  await rest(track, 0);
  expect(clicked).toHaveBeenCalledTimes(2);
});
