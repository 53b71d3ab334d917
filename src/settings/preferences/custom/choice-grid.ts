import { buildElement } from '../../../core/ui/element';
import type { CustomControl } from '../rows';

export interface GridChoice {
  readonly value: string;
  readonly label: string;
  readonly content?: HTMLElement;
}

interface GridOptions {
  readonly label: string;
  readonly className: string;
  readonly choices: readonly GridChoice[];
  /** The number of choices in a row, which is the step of the up and down keys. */
  readonly columns: number;
  read(): string;
  write(value: string): void;
}

/** A radio group of small images, for the pointer and the arrow keys. */
export function buildChoiceGrid(options: GridOptions): CustomControl {
  const { label, className, choices, columns, read, write } = options;
  const buttons = choices.map(({ value, label: name, content }) =>
    buildElement(
      'button',
      { type: 'button', role: 'radio', 'aria-label': name, title: name, onclick: () => choose(value) },
      content,
    ),
  );
  const el = buildElement('div', { class: className, role: 'radiogroup', 'aria-label': label }, buttons);

  function choose(value: string): void {
    write(value);
    refresh();
    buttons[choices.findIndex((choice) => choice.value === value)].focus();
  }

  el.addEventListener('keydown', (event) => {
    const index = buttons.indexOf(event.target as HTMLButtonElement);
    const step = { ArrowRight: 1, ArrowLeft: -1, ArrowDown: columns, ArrowUp: -columns }[event.key];
    if (index < 0 || !step) return;
    event.preventDefault();
    choose(choices[(index + step + choices.length) % choices.length].value);
  });

  function refresh(): void {
    const chosen = Math.max(
      0,
      choices.findIndex(({ value }) => value === read()),
    );
    buttons.forEach((button, index) => {
      button.setAttribute('aria-checked', String(index === chosen));
      button.tabIndex = index === chosen ? 0 : -1;
    });
  }
  return { el, refresh };
}
