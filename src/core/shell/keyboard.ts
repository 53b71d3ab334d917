import type { App } from '../app';

const ownSpaceAndEnter =
  'button, a, summary, input, [role=button], [role^=menuitem], [role=tab], [role=option], [role=link]';

const ownNavigation = [
  ...['menu', 'listbox', 'grid', 'tree', 'treegrid', 'tablist', 'slider', 'radiogroup', 'spinbutton'],
  'separator',
]
  .map((role) => `[role=${role}]`)
  .concat('input[type=range]', '[data-own-keys]')
  .join();

const navigationKeys = new Set([
  ...['Delete', 'Backspace', 'Home', 'End', 'PageUp', 'PageDown'],
  ...['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown'],
]);

/** What a text field does by itself while Control or Command is held. Undo is left to the commands. */
const textEditingKeys = new Set([
  ...['a', 'c', 'x', 'v', 'Home', 'End', 'Backspace', 'Delete'],
  ...['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown'],
]);

/** Runs the command of a key press, unless the press belongs to the control that has the focus. */
export function handleGlobalKeyDown(app: App, event: KeyboardEvent): void {
  if (event.defaultPrevented || event.isComposing) return;
  const target = event.target instanceof Element ? event.target : null;
  if (isTextField(target) && belongsToText(event)) return;
  if (document.querySelector('.dialog-backdrop')) return;
  const id = app.commands.match(event);
  if (!id) return;
  const plain = !event.ctrlKey && !event.metaKey && !event.altKey;
  if (plain && (event.key === ' ' || event.key === 'Enter') && target?.closest(ownSpaceAndEnter)) return;
  if (plain && navigationKeys.has(event.key)) {
    if (target?.closest(ownNavigation) || !app.commands.isEnabled(id)) return;
  }
  event.preventDefault();
  // A Space held a moment too long would start and stop again and again.
  if (event.repeat && event.key === ' ') return;
  app.commands.run(id);
}

function isTextField(target: Element | null): boolean {
  if (target instanceof HTMLInputElement) {
    return !['checkbox', 'radio', 'range', 'button'].includes(target.type);
  }
  return (
    target instanceof HTMLTextAreaElement ||
    target instanceof HTMLSelectElement ||
    (target instanceof HTMLElement && target.isContentEditable)
  );
}

function belongsToText(event: KeyboardEvent): boolean {
  if (!event.ctrlKey && !event.metaKey) return true;
  // Windows reports AltGr, which many layouts need for brackets and signs, as Control with Alt.
  if (event.getModifierState('AltGraph')) return true;
  return textEditingKeys.has(event.key.length === 1 ? event.key.toLowerCase() : event.key);
}
