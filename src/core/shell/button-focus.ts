import { isTextField } from '../ui/text-keys';

const pressedAlone = 'button:not([role=tab]), [role=slider], label.check, [role=separator]';

/**
 * Presses on buttons, knobs and check boxes leave the focus where it is: the next Space plays instead of pressing them
 * again, and Delete is for what is selected. Only typing ends, so that a field's new value counts before the button
 * acts. Tabs do take the focus, for their arrow keys.
 */
export function preventButtonFocus(container: HTMLElement): void {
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
  // Held too long, Enter would press a button again and again.
  container.addEventListener('keydown', (event) => {
    if (event.repeat && event.key === 'Enter' && (event.target as Element).closest('button'))
      event.preventDefault();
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
