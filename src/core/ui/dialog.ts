export interface DialogButton {
  label: string;
  /** What the dialog resolves to. Null dismisses. */
  value: unknown;
  /** The button that Enter presses. */
  primary?: boolean;
  danger?: boolean;
}

export interface DialogOptions {
  title: string;
  body: HTMLElement | ((close: (value: unknown) => void) => HTMLElement);
  /** Default: one button "OK" with the value true. */
  buttons?: DialogButton[];
  wide?: boolean;
  /** Returning false keeps the dialog open. */
  onSubmit?(value: unknown): unknown;
  /** Stands at the left of the button row. */
  footerStart?: HTMLElement;
  className?: string;
  /** Selects the element that gets the focus first. */
  initialFocus?: string;
}

export async function showDialog(_options: DialogOptions): Promise<unknown> {
  return null;
}

export interface ConfirmOptions {
  title: string;
  message: string;
  confirm?: string;
  cancel?: string;
  danger?: boolean;
}

export async function confirmDialog(_options: ConfirmOptions): Promise<boolean> {
  return false;
}

export interface PromptOptions {
  title: string;
  label: string;
  value?: string;
  confirm?: string;
  /** Returns what is wrong with the text, or nothing. */
  validate?(text: string): string | null | undefined;
}

export async function promptText(_options: PromptOptions): Promise<string | null> {
  return null;
}

export async function askSaveChanges(_name: string): Promise<'save' | 'discard' | null> {
  return null;
}
