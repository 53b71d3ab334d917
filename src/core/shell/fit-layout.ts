import type { App, LayoutMode } from '../app';
import type { Dock } from '../dock/dock';
import type { LayoutNode } from '../dock/layout';
import { isTextField } from '../ui/text-keys';

const afterTapMs = 300;

/** Has the panels stand as the window has room for them, from now on. */
export function fitLayoutToWindow(app: App, dock: Dock, onChange: () => void): void {
  let width = 0;
  let height = 0;
  /** How the panels stood in each layout, for when a phone or tablet is turned back. */
  const layouts = new Map<string, LayoutNode>();
  const layoutName = () => `${app.layoutMode} ${app.lowWindow}`;
  /** The keyboard of a phone or tablet takes half of the window's height for as long as someone types. */
  const makeRoomToType = (): boolean => {
    const { activeElement: field, documentElement: root } = document;
    const types = innerWidth === width && innerHeight < height && isTextField(field);
    root.toggleAttribute('data-typing', types);
    // On the columns around it as well: styles that look for it there themselves are worked out with every display frame.
    for (const part of document.querySelectorAll('.panel-group, .dock-row, .dock-col')) {
      part.toggleAttribute('data-typed-in', types && part.contains(field));
    }
    if (types) field.scrollIntoView({ block: 'nearest' });
    return types;
  };
  const fitLayout = () => {
    if (makeRoomToType()) return;
    width = innerWidth;
    height = innerHeight;
    const low = isLowWindow(width, height);
    const fitting = layoutModeForWidth(width);
    const mode = low && fitting === 'tablet' ? 'phone' : fitting;
    if (mode === app.layoutMode && low === app.lowWindow && dock.groups.length > 0) return;
    if (dock.groups.length > 0) layouts.set(layoutName(), dock.layout);
    // The mode comes first: the dock reports its new layout at once, and only desktop layouts are kept.
    app.layoutMode = mode;
    app.lowWindow = low;
    document.documentElement.dataset.layout = mode;
    document.documentElement.toggleAttribute('data-low', low);
    const earlier = mode === 'desktop' ? undefined : layouts.get(layoutName());
    dock.setLayout(earlier ?? app.currentLayout());
    onChange();
  };
  fitLayout();
  addEventListener('resize', fitLayout);
  // A tap beside a field takes the focus away at once, and is still meant for what lies there.
  for (const change of ['focusin', 'focusout'])
    addEventListener(change, () => setTimeout(makeRoomToType, afterTapMs));
}

export function layoutModeForWidth(width: number): LayoutMode {
  if (width < 700) return 'phone';
  return width < 1100 ? 'tablet' : 'desktop';
}

/** A phone held sideways, or a laptop at twice the usual zoom. */
function isLowWindow(width: number, height: number): boolean {
  return height < 540 && width > height;
}
