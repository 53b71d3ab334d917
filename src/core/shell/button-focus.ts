import { isTextField } from '../ui/text-keys';

const unfocusedControls = 'button:not([role=tab]), [role=slider], label.check, [role=separator]';

/**
 * Keeps clicks on buttons, knobs and check boxes from taking the focus, so that the next Space plays and Delete acts on
 * the selection. Text fields lose the focus, so that their value is committed before the button acts. Tabs take the
 * focus, for their arrow keys.
 */
export function preventButtonFocus(container: HTMLElement): void {
  returnFocusFromSelects(container);
  container.addEventListener('mousedown', (event) => {
    if (!(event.target as Element).closest(unfocusedControls)) return;
    event.preventDefault();
    const { activeElement } = document;
    if (isTextField(activeElement)) activeElement.blur();
  });
  // The browser also focuses a check box when its label is clicked.
  container.addEventListener('click', (event) => {
    const box = (event.target as Element).closest<HTMLLabelElement>('label.check')?.control;
    if (!box || box === event.target) return;
    event.preventDefault();
    box.click();
  });
  // Otherwise a held Enter key would press a button repeatedly.
  container.addEventListener('keydown', (event) => {
    if (event.repeat && event.key === 'Enter' && (event.target as Element).closest('button'))
      event.preventDefault();
  });
}

/**
 * A select element needs the focus while it is open. If it was opened by pointer, the focus returns to the previous
 * element when it closes, with or without a choice.
 */
function returnFocusFromSelects(container: HTMLElement): void {
  let opened: { list: HTMLSelectElement; before: HTMLElement | null; wasOpen: boolean } | undefined;
  container.addEventListener('pointerdown', ({ target }) => {
    const list = (target as Element).closest('select');
    const { activeElement } = document;
    if (!list || list === activeElement) return;
    const before = isTextField(activeElement) ? null : (activeElement as HTMLElement | null);
    opened = { list, before, wasOpen: false };
  });
  container.addEventListener('keydown', () => {
    opened = undefined;
  });
  container.addEventListener('change', ({ target }) => {
    if (opened?.list === target) restoreFocus();
  });
  // Browsers send no event when a select element closes without a choice. Further input is used to check it.
  if (CSS.supports('selector(:open)')) {
    for (const type of ['pointerup', 'pointermove', 'keyup']) container.addEventListener(type, checkClosed);
  }

  function checkClosed(): void {
    if (!opened) return;
    if (opened.list.matches(':open')) opened.wasOpen = true;
    else if (opened.wasOpen) restoreFocus();
  }

  function restoreFocus(): void {
    const { list, before } = opened!;
    opened = undefined;
    const { activeElement } = document;
    if (activeElement !== list && activeElement !== document.body) return;
    list.blur();
    before?.focus({ preventScroll: true });
  }
}
