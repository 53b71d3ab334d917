import { cdp } from 'vitest/browser';

/** The DevTools protocol, whose input events are those of a real mouse and real fingers. */
const devTools = cdp() as unknown as { send(method: string, parameters: object): Promise<void> };

type Point = [x: number, y: number];

interface MouseOptions {
  button?: 'left' | 'right';
  shift?: boolean;
  ctrl?: boolean;
  /** The time of the event in seconds since 1970, so that double-clicks don't depend on the speed of the machine. */
  time?: number;
}

type Path = Point[] | [...Point[], MouseOptions];

/** Drags the mouse along points of an element. */
export async function drag(element: Element, ...path: Path): Promise<void> {
  const release = await press(element, ...path);
  await release();
}

/** Like `drag`, but returns a function that releases the button. */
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

/** Sends a touch event with a finger at each point of an element. */
export async function touch(
  element: Element,
  type: 'touchStart' | 'touchMove' | 'touchEnd',
  ...points: Point[]
) {
  // Browsers adjust the target of a touch by the size of the finger.
  const size = { radiusX: 8, radiusY: 8 };
  const touchPoints = points.map((point, id) => ({ ...placeOnScreen(element, point), ...size, id }));
  await devTools.send('Input.dispatchTouchEvent', { type, touchPoints });
}

/** The test page runs in a frame that may be scaled down. */
function placeOnScreen(element: Element, [x, y]: Point) {
  const { left, top } = element.getBoundingClientRect();
  const frame = window.frameElement!.getBoundingClientRect();
  const scale = frame.width / window.innerWidth;
  return { x: frame.left + (left + x) * scale, y: frame.top + (top + y) * scale };
}
