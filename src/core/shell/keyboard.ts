import type { App } from '../app';
import { isComposing, isTextField, isTypingKey } from '../ui/text-keys';
import { runWithAnnouncement } from './run-with-announcement';

/** A selected tab or option has no use for Space: there it plays, as everywhere else. */
const ownSpaceAndEnter =
  'button:not([aria-selected=true]), a, summary, input, [role=button], [role^=menuitem], [role=link], ' +
  '[role=option]:not([aria-selected=true])';

/**
 * What has no use for Space either: knobs, sliders and numbers, which one turns to listen, and where the focus rests
 * after a choice.
 */
const leavesSpace = '[role=slider], [role=spinbutton], input[type=range], [data-enter-only]';

const ownNavigation = [
  ...['menu', 'listbox', 'grid', 'tree', 'treegrid', 'tablist', 'tab', 'slider', 'radiogroup', 'spinbutton'],
  'separator',
]
  .map((role) => `[role=${role}]`)
  .concat('input[type=range]', '[data-own-keys]')
  .join();

const navigationKeys = new Set([
  ...['Delete', 'Backspace', 'Home', 'End', 'PageUp', 'PageDown'],
  ...['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown'],
]);

/** Runs the command of a key press, unless the press belongs to the control that has the focus. */
export function handleGlobalKeyDown(app: App, event: KeyboardEvent): void {
  if (event.defaultPrevented || isComposing(event)) return;
  const target = event.target instanceof Element ? event.target : null;
  if (isTextField(target) && isTypingKey(event)) return;
  const id = app.commands.match(event);
  if (!id) return;
  if (document.querySelector('.dialog-backdrop')) {
    if (id !== 'file.save') return;
    // Else the browser would offer to save the page.
    event.preventDefault();
    if (document.querySelector('.dialog-backdrop > :not(.lets-save)')) return;
  }
  const plain = !event.ctrlKey && !event.metaKey && !event.altKey;
  if (plain && event.key === 'Enter' && target?.closest(ownSpaceAndEnter)) return;
  if (plain && event.key === ' ' && !event.shiftKey && usesSpace(target)) return;
  if (plain && navigationKeys.has(event.key)) {
    if (target?.closest(ownNavigation) || !app.commands.isEnabled(id)) return;
  }
  event.preventDefault();
  if (event.repeat && !app.commands.get(id)?.autoRepeats) return;
  if (isTextField(target)) endTyping(target);
  runWithAnnouncement(app, id, event.repeat);
}

/** Has Space play in a dialog too, wherever nothing else has a use for it. */
export function playOnSpace(dialog: HTMLElement, toggle: () => unknown): void {
  dialog.addEventListener('keydown', (event) => {
    const isAlone = !event.ctrlKey && !event.metaKey && !event.altKey && !event.shiftKey;
    if (event.key !== ' ' || !isAlone || usesSpace(event.target as Element)) return;
    event.preventDefault();
    if (!event.repeat) toggle();
  });
}

/** Whether Space is for the control that has the focus. Elsewhere it plays. */
function usesSpace(target: Element | null): boolean {
  return isTextField(target) || (!target?.closest(leavesSpace) && Boolean(target?.closest(ownSpaceAndEnter)));
}

/** Has what was typed count before a command acts. The field keeps the focus. */
function endTyping(field: HTMLElement): void {
  field.blur();
  if (field.isConnected) field.focus({ preventScroll: true });
}
