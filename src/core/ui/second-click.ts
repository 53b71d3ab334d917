import { buildElement } from './element';

/** In which time a second click may belong to the first one. */
export const doubleClickMs = 500;

/**
 * Lies for a moment where a click has closed a menu or a dialog. The second one of a double-click would else press what
 * lay beneath, and take the selection away from the next effect.
 */
export function takeSecondClick({ clientX, clientY, detail, timeStamp }: MouseEvent): void {
  const left = doubleClickMs - (performance.now() - timeStamp);
  // Keys and screen readers click without a press.
  if (detail === 0 || left <= 0) return;
  const place = { left: `${clientX - 5}px`, top: `${clientY - 5}px`, width: '10px', height: '10px' };
  const pane = buildElement('div', {
    style: { position: 'fixed', zIndex: 'var(--z-menus)', ...place },
    onmousedown: (event: MouseEvent) => event.preventDefault(),
    onclick: () => pane.remove(),
  });
  document.body.append(pane);
  setTimeout(() => pane.remove(), left);
}
