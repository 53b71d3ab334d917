import { isUserError } from '../command';
import { failureText } from '../failure-text';
import { buildElement } from './element';
import './dialog.css';
import { createIcon } from './icons';
import { isInvalidNumber } from './number-field';
import { isComposing } from './text-keys';
import { showToast } from './toast';

export interface DialogButton {
  label: string;
  /** The result of the dialog. Null: dismissed. */
  value: unknown;
  /** Whether Enter presses this button. */
  primary?: boolean;
  danger?: boolean;
}

export interface DialogOptions {
  title: string;
  /** A function gets a callback that closes the dialog with a value, as a button does. */
  body: HTMLElement | ((close: (value: unknown) => void) => HTMLElement);
  /** Default: one button "OK" with the value true. */
  buttons?: DialogButton[];
  wide?: boolean;
  /** Returning false keeps the dialog open. */
  onSubmit?(value: unknown): unknown;
  /** An element at the left of the button row. */
  footerStart?: HTMLElement;
  className?: string;
  /** The selector of the element that gets the focus first. */
  initialFocus?: string;
  /** Whether clicks outside don't close the dialog, because that would lose something. */
  ignoresOutsideClicks?: boolean;
}

const okButton: DialogButton = { label: 'OK', value: true, primary: true };
const fieldSelector = 'input, select, textarea';
const focusableSelector = `button, a[href], ${fieldSelector}, [tabindex]:not([tabindex="-1"])`;
let dialogCount = 0;

/**
 * Opens a modal dialog. Resolves to the value of the clicked button, or to null if the dialog is dismissed. The topmost
 * dialog gets the keys. When it closes, the focus returns to the previous element.
 */
export function showDialog(options: DialogOptions): Promise<unknown> {
  const { buttons = [okButton], onSubmit } = options;
  const opener = document.activeElement;
  let resolve: (value: unknown) => void;
  const answer = new Promise((settle) => {
    resolve = settle;
  });
  let open = true;
  let submitting = false;

  const close = async (value: unknown = null) => {
    if (!open || (value !== null && (submitting || hasInvalidNumber(box)))) return;
    if (value !== null && onSubmit) {
      submitting = true;
      const accepted = await runSubmit(onSubmit, value);
      submitting = false;
      if (!accepted || !open) return;
    }
    open = false;
    backdrop.remove();
    document.removeEventListener('keydown', onKeyDown, true);
    if (opener instanceof HTMLElement && opener.isConnected) opener.focus({ preventScroll: true });
    resolve(value);
  };

  const box = buildDialogBox(options, buttons, close);
  const backdrop = buildElement('div.dialog-backdrop', box);
  // Otherwise a dialog would move when its content grows or shrinks, and a second click would hit another control.
  const fixTopEdge = () => {
    const [spaceAbove] = getComputedStyle(backdrop).gridTemplateRows.split(' ');
    backdrop.style.setProperty('--space-above', spaceAbove);
  };
  backdrop.addEventListener('pointerdown', fixTopEdge, true);
  let pressedBackdrop = false;
  backdrop.addEventListener('pointerdown', (event) => {
    pressedBackdrop = event.target === backdrop && !options.ignoresOutsideClicks;
  });
  // If the press itself closed the dialog, the release would click on the element below.
  backdrop.addEventListener('click', (event) => {
    if (!pressedBackdrop || event.target !== backdrop) return;
    const companion = companionAt(event);
    if (companion) companion.click();
    else close();
  });

  const onKeyDown = (event: KeyboardEvent) => {
    const target = event.target as Element;
    if (backdrop !== [...document.querySelectorAll('.dialog-backdrop')].at(-1)) return;
    if (isComposing(event) || target.closest('[role="menu"]')) return;
    if (event.key === 'Tab') {
      trapFocus(box, event);
      return;
    }
    if (target.closest('.hot-edit, .name-entry')) return;
    // A held key that has opened the dialog must not confirm it.
    if (event.repeat && (event.key === 'Enter' || event.key === 'Escape') && !target.closest('textarea')) {
      event.preventDefault();
      event.stopPropagation();
      return;
    }
    // The browser closes popovers over the dialog first.
    if (event.key === 'Escape' && box.querySelector(':popover-open')) return;
    const primary = buttons.find((button) => button.primary);
    if (event.key === 'Escape') close();
    else if (event.key === 'Enter' && primary && enterConfirms(event, box)) close(primary.value);
    else return;
    event.preventDefault();
    event.stopPropagation();
  };
  document.addEventListener('keydown', onKeyDown, true);

  document.body.append(backdrop);
  // Leaves space for sections such as "Advanced", so that the dialog doesn't move when they are expanded.
  if (box.querySelector('details')) {
    const collapsed = box.querySelectorAll<HTMLDetailsElement>('details:not([open])');
    for (const section of collapsed) section.open = true;
    fixTopEdge();
    for (const section of collapsed) section.open = false;
  }
  const takeFocus = () => focusFirst(box, options.initialFocus);
  takeFocus();
  // A full-screen element, such as a video, would cover the dialog and keep the focus.
  if (document.fullscreenElement) void document.exitFullscreen().then(() => open && takeFocus());
  return answer;
}

export interface ConfirmOptions {
  title: string;
  message: string;
  confirm?: string;
  cancel?: string;
  /** Whether confirming destroys something. Enter doesn't confirm then. */
  danger?: boolean;
}

export async function confirmDialog(options: ConfirmOptions): Promise<boolean> {
  const { title, message, confirm = 'OK', cancel = 'Cancel', danger = false } = options;
  const answer = await showDialog({
    title,
    body: buildElement('p.dialog-message', message),
    buttons: [
      { label: cancel, value: false },
      { label: confirm, value: true, primary: !danger, danger },
    ],
  });
  return answer === true;
}

export interface PromptOptions {
  title: string;
  label: string;
  value?: string;
  confirm?: string;
  /** Returns an error message, or nothing if the text is valid. */
  validate?(text: string): string | null | undefined;
}

/** Asks for a line of text. Resolves to the text as typed, or to null if cancelled. */
export async function promptText(options: PromptOptions): Promise<string | null> {
  const { title, label, value = '', confirm = 'OK', validate } = options;
  const input = buildElement('input', { type: 'text', value, 'aria-label': label });
  const error = buildElement('div.dialog-error', { role: 'alert' });
  const answer = await showDialog({
    title,
    body: buildElement('div.dialog-prompt', buildElement('span', label), input, error),
    buttons: [
      { label: 'Cancel', value: null },
      { label: confirm, value: 'ok', primary: true },
    ],
    onSubmit() {
      error.textContent = validate?.(input.value) ?? '';
      return !error.textContent;
    },
  });
  return answer === 'ok' ? input.value : null;
}

/** Asks whether to save a document before it closes. Null: cancelled, the document stays open. */
export async function askSaveChanges(name: string): Promise<'save' | 'discard' | null> {
  const answer = await showDialog({
    title: 'Save changes?',
    body: buildElement('p.dialog-message', `Save changes to "${name}" before closing?`),
    buttons: [
      { label: "Don't Save", value: 'discard', danger: true },
      { label: 'Cancel', value: null },
      { label: 'Save', value: 'save', primary: true },
    ],
  });
  return answer as 'save' | 'discard' | null;
}

function buildDialogBox(
  { title, body, wide, footerStart, className = '' }: DialogOptions,
  buttons: readonly DialogButton[],
  close: (value?: unknown) => void,
): HTMLElement {
  const titleId = `dlg-title-${++dialogCount}`;
  const content = typeof body === 'function' ? body(close) : body;
  return buildElement(
    'div',
    {
      class: `dialog ${wide ? 'wide' : ''} ${className}`,
      role: 'dialog',
      tabindex: -1,
      'aria-modal': 'true',
      'aria-labelledby': titleId,
      'aria-describedby': describeByParagraphs(content, titleId),
    },
    buildElement(
      'header.dialog-header',
      buildElement('h2', { id: titleId }, title),
      buildElement(
        'button.icon-button',
        { type: 'button', 'aria-label': 'Close', onclick: () => close() },
        createIcon('x'),
      ),
    ),
    buildElement('div.dialog-body', content),
    buttons.length > 0 &&
      buildElement(
        'footer.dialog-footer',
        footerStart,
        buildElement('span.spacer'),
        buttons.map((button) => buildDialogButton(button, close)),
      ),
  );
}

/** Returns the ids of all paragraphs, as the description that screen readers read after the title. */
function describeByParagraphs(content: HTMLElement, prefix: string): string | null {
  const paragraphs = content.matches('p') ? [content] : [...content.querySelectorAll(':scope > p')];
  for (const [index, paragraph] of paragraphs.entries()) paragraph.id ||= `${prefix}-text-${index}`;
  return paragraphs.map(({ id }) => id).join(' ') || null;
}

function buildDialogButton(button: DialogButton, close: (value: unknown) => void): HTMLElement {
  const { label, value, primary, danger } = button;
  return buildElement(
    'button',
    {
      class: `button ${primary ? 'primary' : ''} ${danger ? 'danger' : ''}`,
      type: 'button',
      dataset: { value: String(value) },
      onclick: () => close(value),
    },
    label,
  );
}

/**
 * Returns a button outside of the dialog that belongs to it, such as the one for an effect's preview. A click on it
 * must not close the dialog.
 */
function companionAt({ clientX, clientY }: MouseEvent): HTMLElement | undefined {
  const beneath = document.elementsFromPoint(clientX, clientY) as HTMLElement[];
  return beneath.find(({ dataset }) => dataset.besideDialog !== undefined);
}

/** Shows a message and focuses the field if a number is invalid. The dialog then stays open. */
function hasInvalidNumber(box: HTMLElement): boolean {
  const fields = [...box.querySelectorAll<HTMLInputElement>('.number-field')];
  const field = fields.find((field) => isInvalidNumber(field) && canFocus(field));
  if (!field) return false;
  const { min, max } = field;
  showToast(
    field.dataset.hint ?? (min && max ? `Enter a number from ${min} to ${max}.` : 'Enter a number.'),
    {
      error: true,
    },
  );
  field.focus();
  field.select();
  return true;
}

/** Runs the submit handler. If it fails, the dialog stays open, so that no input is lost. */
async function runSubmit(onSubmit: (value: unknown) => unknown, value: unknown): Promise<boolean> {
  try {
    return (await onSubmit(value)) !== false;
  } catch (error) {
    if (!isUserError(error)) console.error(error);
    showToast(failureText(error), { error: true });
    return false;
  }
}

function enterConfirms(event: KeyboardEvent, box: HTMLElement): boolean {
  const target = event.target as Element;
  if (!box.contains(target)) return false;
  // Sliders, handles of graphs and selected tabs don't use Enter.
  return !target.closest('textarea, button:not([role=slider], [aria-selected=true]), [data-own-enter]');
}

function trapFocus(box: HTMLElement, event: KeyboardEvent): void {
  const candidates = [...box.querySelectorAll<HTMLElement>(focusableSelector)].filter(canFocus);
  if (candidates.length === 0) return;
  const last = candidates.length - 1;
  const index = candidates.indexOf(document.activeElement as HTMLElement);
  const leaves = event.shiftKey ? index <= 0 : index === last || !box.contains(document.activeElement);
  if (!leaves) return;
  event.preventDefault();
  candidates[event.shiftKey ? last : 0].focus();
}

function focusFirst(box: HTMLElement, selector?: string): void {
  const find = (selector: string) => [...box.querySelectorAll<HTMLElement>(selector)].filter(canFocus);
  const fields = find(fieldSelector);
  const first =
    (selector && find(selector)[0]) ||
    fields[0] ||
    box.querySelector<HTMLElement>('.dialog-footer .primary') ||
    box.querySelector<HTMLElement>('button');
  if (first && fields.length > 1 && opensTouchKeyboard(first)) {
    box.focus();
    return;
  }
  // Scrolling to the field could hide a graph above it.
  first?.focus({ preventScroll: true });
  if (first instanceof HTMLInputElement) first.select();
}

/** Whether focusing an element opens the on-screen keyboard, which covers half of the dialog and its buttons. */
function opensTouchKeyboard(element: HTMLElement): boolean {
  const isText = element.matches('textarea, input:not([type=checkbox], [type=radio], [type=range])');
  return isText && matchMedia('(pointer: coarse)').matches;
}

function canFocus(element: HTMLElement): boolean {
  return !element.matches(':disabled') && element.checkVisibility({ visibilityProperty: true });
}
