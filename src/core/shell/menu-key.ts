import type { App } from '../app';
import { shortcutFromEvent } from '../shortcuts';

/** Moves the focus between the editor and the menus by F6, since the Tab key takes many presses. */
export function focusMenusOnF6(app: App, appBar: HTMLElement): void {
  addEventListener('keydown', (event) => {
    if (event.defaultPrevented || shortcutFromEvent(event) !== 'f6') return;
    if (document.querySelector('.dialog-backdrop')) return;
    event.preventDefault();
    const menus = [...appBar.querySelectorAll<HTMLElement>('[aria-haspopup=menu]:not([tabindex="-1"])')];
    const isThere = appBar.contains(document.activeElement);
    const target = isThere ? app.focusTarget() : menus.find((menu) => menu.checkVisibility());
    target?.focus({ preventScroll: true });
  });
}

/** Keeps the browser's own menu closed when Alt is released after it was held for the mouse wheel or a drag. */
export function keepBrowserMenuClosed(): void {
  let wasUsed = false;
  const onMouse = ({ type, altKey, buttons }: MouseEvent) => {
    wasUsed ||= altKey && (type === 'wheel' || buttons > 0);
  };
  for (const type of ['wheel', 'pointermove'] as const) {
    addEventListener(type, onMouse, { capture: true, passive: true });
  }
  addEventListener('keyup', (event) => {
    if (event.key !== 'Alt') return;
    if (wasUsed) event.preventDefault();
    wasUsed = false;
  });
  // After Alt+Tab, the key is released in another window.
  addEventListener('blur', () => {
    wasUsed = false;
  });
}
