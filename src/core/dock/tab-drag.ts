import { isMainPress } from '../ui/drag';
import { buildElement } from '../ui/element';
import type { Dock } from './dock';
import type { DropSide, LayoutGroup } from './layout';

const dragDistance = 6;
const edgeShare = 0.25;

interface DropTarget {
  group: LayoutGroup;
  side: DropSide;
  /** The area of the dropped panel, in window pixels. */
  area: { left: number; top: number; width: number; height: number };
}

/**
 * Drags a tab with the mouse or a pen. After a minimum distance, a label follows the pointer and the drop area is
 * highlighted. Touches scroll the tabs instead.
 */
export function startTabDrag(dock: Dock, id: string, press: PointerEvent): void {
  if (!isMainPress(press) || press.pointerType === 'touch') return;
  const ghost = buildElement('div.dock-drag-label', dock.titleOf(id));
  const indicator = buildElement('div.dock-drop-area', { hidden: true });
  const listening = new AbortController();
  const { signal } = listening;
  let target: DropTarget | null = null;

  const follow = ({ clientX: x, clientY: y }: PointerEvent) => {
    if (!ghost.isConnected) {
      if (Math.hypot(x - press.clientX, y - press.clientY) < dragDistance) return;
      document.body.append(indicator, ghost);
    }
    ghost.style.translate = `${x + 10}px ${y + 10}px`;
    target = findDropTarget(dock, id, x, y);
    indicator.hidden = !target;
    if (!target) return;
    for (const [edge, pixels] of Object.entries(target.area)) {
      indicator.style.setProperty(edge, `${pixels}px`);
    }
  };
  const end = () => {
    listening.abort();
    ghost.remove();
    indicator.remove();
  };

  addEventListener('pointermove', follow, { signal });
  addEventListener('pointercancel', end, { signal });
  addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape' || !ghost.isConnected) return;
      event.stopPropagation();
      end();
    },
    { signal, capture: true },
  );
  addEventListener(
    'pointerup',
    () => {
      end();
      if (target) dock.movePanel(id, target.group, target.side);
    },
    { signal },
  );
}

function findDropTarget(dock: Dock, id: string, x: number, y: number): DropTarget | null {
  const element = document.elementFromPoint(x, y);
  const group = element && dock.groupAt(element);
  if (!group) return null;
  const { left, top, width, height } = element.closest('.panel-group')!.getBoundingClientRect();
  const distances: [DropSide, number][] = [
    ['left', (x - left) / width],
    ['right', (left + width - x) / width],
    ['top', (y - top) / height],
    ['bottom', (top + height - y) / height],
  ];
  const [nearest, distance] = distances.reduce((best, next) => (next[1] < best[1] ? next : best));
  const side = distance > edgeShare || element.closest('.panel-tabs') ? 'center' : nearest;
  if (!dock.canMovePanel(id, group, side)) return null;
  const area = { left, top, width, height };
  if (side === 'left' || side === 'right') area.width /= 2;
  if (side === 'top' || side === 'bottom') area.height /= 2;
  if (side === 'right') area.left += area.width;
  if (side === 'bottom') area.top += area.height;
  return { group, side, area };
}
