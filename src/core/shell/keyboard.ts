import type { App } from '../app';
import { isComposing, isTextField, isTypingKey } from '../ui/text-keys';
import { runWithAnnouncement } from './run-with-announcement';

/**
 * Selects controls that are activated by Space and Enter. Selected tabs and options ignore Space, which then starts
 * playback.
 */
const usingSpaceAndEnter =
  'button:not([aria-selected=true]), a, summary, input, [role=button], [role^=menuitem], [role=link], ' +
  '[role=option]:not([aria-selected=true])';

/**
 * Selects controls on which Space starts playback: knobs, sliders and numbers, which users adjust while they listen,
 * and elements that keep the focus after a choice.
 */
const ignoringSpace = '[role=slider], [role=spinbutton], input[type=range], [data-enter-only]';

const usingNavigationKeys = [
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

/** Runs the command of a key press, unless the control with the focus uses that key. */
export function handleGlobalKeyDown(app: App, event: KeyboardEvent): void {
  if (event.defaultPrevented || isComposing(event)) return;
  const target = event.target instanceof Element ? event.target : null;
  if (isTextField(target) && isTypingKey(event)) return;
  const id = app.commands.match(event);
  if (!id) return;
  if (document.querySelector('.dialog-backdrop')) {
    if (id !== 'file.save') return;
    // Otherwise the browser would offer to save the page.
    event.preventDefault();
    if (document.querySelector('.dialog-backdrop > :not(.allows-save)')) return;
  }
  const plain = !event.ctrlKey && !event.metaKey && !event.altKey;
  if (plain && event.key === 'Enter' && target?.closest(usingSpaceAndEnter)) return;
  if (plain && event.key === ' ' && !event.shiftKey && usesSpace(target)) return;
  if (plain && navigationKeys.has(event.key)) {
    if (target?.closest(usingNavigationKeys) || !app.commands.isEnabled(id)) return;
  }
  event.preventDefault();
  if (event.repeat && !app.commands.get(id)?.autoRepeats) return;
  if (isTextField(target)) commitTyping(target);
  runWithAnnouncement(app, id, event.repeat);
}

/** Makes Space toggle playback in a dialog, unless the control with the focus uses it. */
export function playOnSpace(dialog: HTMLElement, toggle: () => unknown): void {
  dialog.addEventListener('keydown', (event) => {
    const isAlone = !event.ctrlKey && !event.metaKey && !event.altKey && !event.shiftKey;
    if (event.key !== ' ' || !isAlone || usesSpace(event.target as Element)) return;
    event.preventDefault();
    if (!event.repeat) toggle();
  });
}

/** Whether the control with the focus uses Space. */
function usesSpace(target: Element | null): boolean {
  return (
    isTextField(target) || (!target?.closest(ignoringSpace) && Boolean(target?.closest(usingSpaceAndEnter)))
  );
}

/** Commits the text of a field before a command runs. The field keeps the focus. */
function commitTyping(field: HTMLElement): void {
  field.blur();
  if (field.isConnected) field.focus({ preventScroll: true });
}
