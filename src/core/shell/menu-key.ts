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
