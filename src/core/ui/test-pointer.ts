import { cdp } from 'vitest/browser';

/** The DevTools protocol, whose input events are those of a real mouse and real fingers. */
const devTools = cdp() as unknown as { send(method: string, parameters: object): Promise<void> };

type Point = [x: number, y: number];

interface MouseOptions {
  button?: 'left' | 'right';
  shift?: boolean;
  ctrl?: boolean;
  /** When it happens, in seconds since 1970, so that double clicks do not depend on the machine's speed. */
  time?: number;
}

type Path = Point[] | [...Point[], MouseOptions];

/** Presses at the first point of the element, moves through the others and lets go at the last. */
export async function drag(element: Element, ...path: Path): Promise<void> {
  const release = await press(element, ...path);
  await release();
}

/** The same without letting go, which the returned function does. */
export async function press(element: Element, ...path: Path): Promise<() => Promise<void>> {
  const points = path.filter((part) => Array.isArray(part)) as Point[];
  const options = path.slice(points.length)[0] as MouseOptions | undefined;
  const { button = 'left', shift = false, ctrl = false, time } = options ?? {};
  const places = points.map((point) => placeOnScreen(element, point));
  const send = (type: string, place: { x: number; y: number }, buttons: number) =>
    devTools.send('Input.dispatchMouseEvent', {
      type,
      ...place,
      button,
      buttons,
      clickCount: 1,
      modifiers: (ctrl ? 2 : 0) + (shift ? 8 : 0),
      timestamp: time,
    });
  const down = button === 'left' ? 1 : 2;
  await send('mouseMoved', places[0], 0);
  await send('mousePressed', places[0], down);
  for (const place of places.slice(1)) await send('mouseMoved', place, down);
  return () => send('mouseReleased', places[places.length - 1], 0);
}

/** Puts as many fingers on the element as there are points, moves those that are there, or lifts them. */
export async function touch(
  element: Element,
  type: 'touchStart' | 'touchMove' | 'touchEnd',
  ...points: Point[]
) {
  // Browsers look for what a fingertip of this size may have meant.
  const size = { radiusX: 8, radiusY: 8 };
  const touchPoints = points.map((point, id) => ({ ...placeOnScreen(element, point), ...size, id }));
  await devTools.send('Input.dispatchTouchEvent', { type, touchPoints });
}

/** The test page is a frame that may be drawn smaller than it is. */
function placeOnScreen(element: Element, [x, y]: Point) {
  const { left, top } = element.getBoundingClientRect();
  const frame = window.frameElement!.getBoundingClientRect();
  const scale = frame.width / window.innerWidth;
  return { x: frame.left + (left + x) * scale, y: frame.top + (top + y) * scale };
}
