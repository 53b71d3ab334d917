import type { App, LayoutMode } from '../app';
import type { Dock } from '../dock/dock';
import type { LayoutNode } from '../dock/layout';
import { isTextField } from '../ui/text-keys';

const afterTapMs = 300;

/** Adapts the layout of the panels to the size of the window, now and after every resize. */
export function fitLayoutToWindow(app: App, dock: Dock, onChange: () => void): void {
  let width = 0;
  let height = 0;
  /** The last layout of each mode, to restore when a phone or tablet is rotated back. */
  const layouts = new Map<string, LayoutNode>();
  const layoutName = () => `${app.layoutMode} ${app.lowWindow}`;
  /**
   * Detects the on-screen keyboard, which takes half of the window's height, and gives the space to the panel with the
   * field. Returns whether it is shown.
   */
  const fitTouchKeyboard = (): boolean => {
    const { activeElement: field, documentElement: root } = document;
    const isTyping = innerWidth === width && innerHeight < height && isTextField(field);
    root.toggleAttribute('data-typing', isTyping);
    // Marks the surrounding columns, too. Style sheets could find them by `:has()`, but that costs time in every
    // display frame.
    for (const part of document.querySelectorAll('.panel-group, .dock-row, .dock-col')) {
      part.toggleAttribute('data-typed-in', isTyping && part.contains(field));
    }
    if (isTyping) field.scrollIntoView({ block: 'nearest' });
    return isTyping;
  };
  const fitLayout = () => {
    if (fitTouchKeyboard()) return;
    width = innerWidth;
    height = innerHeight;
    const low = isLowWindow(width, height);
    const modeForWidth = layoutModeForWidth(width);
    const mode = low && modeForWidth === 'tablet' ? 'phone' : modeForWidth;
    if (mode === app.layoutMode && low === app.lowWindow && dock.groups.length > 0) return;
    if (dock.groups.length > 0) layouts.set(layoutName(), dock.layout);
    // The mode is set first, since the dock sends its change event at once, and only desktop layouts are stored.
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
  const { visualViewport } = window;
  visualViewport?.addEventListener('resize', () => {
    // With a tolerance, since browsers may return to a scale slightly above 1.
    document.documentElement.toggleAttribute('data-zoomed', visualViewport.scale > 1.01);
  });
  // A tap beside a field moves the focus at once. The layout must not change before the tap has reached its target.
  for (const change of ['focusin', 'focusout'])
    addEventListener(change, () => setTimeout(fitTouchKeyboard, afterTapMs));
}

export function layoutModeForWidth(width: number): LayoutMode {
  if (width < 700) return 'phone';
  return width < 1100 ? 'tablet' : 'desktop';
}

/** Whether a window is low, as on a phone in landscape, or on a laptop at twice the usual zoom. */
function isLowWindow(width: number, height: number): boolean {
  return height < 540 && width > height;
}
