import type { App } from '../app';
import { belongsToText, composesText, isTextField } from '../ui/text-keys';
import { runAloud } from './run-aloud';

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

/** What opens, closes, makes or starts something does so once a press, however long it lasts. */
const oncePerPress =
  /^(file|fav|fx|gen|help|prefs|window|workspace)\.|^marker\.(add|delete|rename)|^transport\.(toggle|record|pause|punchRoll)/;

/** Runs the command of a key press, unless the press belongs to the control that has the focus. */
export function handleGlobalKeyDown(app: App, event: KeyboardEvent): void {
  if (event.defaultPrevented || composesText(event)) return;
  const target = event.target instanceof Element ? event.target : null;
  if (isTextField(target) && belongsToText(event)) return;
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
  if (event.repeat && (event.key === ' ' || oncePerPress.test(id))) return;
  if (isTextField(target)) endTyping(target);
  runAloud(app, id, event.repeat);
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

const pressedAlone = 'button:not([role=tab]), [role=slider], label.check, [role=separator]';

/**
 * Presses on buttons, knobs and check boxes leave the focus where it is: the next Space plays instead of pressing them
 * again, and Delete is for what is selected. Only typing ends, so that a field's new value counts before the button
 * acts. Tabs do take the focus, for their arrow keys.
 */
export function keepFocusFromButtons(container: HTMLElement): void {
  returnFocusFromLists(container);
  container.addEventListener('mousedown', (event) => {
    if (!(event.target as Element).closest(pressedAlone)) return;
    event.preventDefault();
    const { activeElement } = document;
    if (isTextField(activeElement)) activeElement.blur();
  });
  // The browser also gives the focus to a check box when the words beside it are clicked.
  container.addEventListener('click', (event) => {
    const box = (event.target as Element).closest<HTMLLabelElement>('label.check')?.control;
    if (!box || box === event.target) return;
    event.preventDefault();
    box.click();
  });
}

/**
 * A list needs the focus while it is open. When it was opened by pointer, the focus then goes back to where it was,
 * whether something else was chosen or not.
 */
function returnFocusFromLists(container: HTMLElement): void {
  let opened: { list: HTMLSelectElement; before: HTMLElement | null; seenOpen: boolean } | undefined;
  container.addEventListener('pointerdown', ({ target }) => {
    const list = (target as Element).closest('select');
    const { activeElement } = document;
    if (!list || list === activeElement) return;
    const before = isTextField(activeElement) ? null : (activeElement as HTMLElement | null);
    opened = { list, before, seenOpen: false };
  });
  container.addEventListener('keydown', () => {
    opened = undefined;
  });
  container.addEventListener('change', ({ target }) => {
    if (opened?.list === target) giveBack();
  });
  // Nothing tells that a list closed without a choice, but for what people do next.
  if (CSS.supports('selector(:open)')) {
    for (const type of ['pointerup', 'pointermove', 'keyup'])
      container.addEventListener(type, lookWhetherClosed);
  }

  function lookWhetherClosed(): void {
    if (!opened) return;
    if (opened.list.matches(':open')) opened.seenOpen = true;
    else if (opened.seenOpen) giveBack();
  }

  function giveBack(): void {
    const { list, before } = opened!;
    opened = undefined;
    const { activeElement } = document;
    if (activeElement !== list && activeElement !== document.body) return;
    list.blur();
    before?.focus({ preventScroll: true });
  }
}
