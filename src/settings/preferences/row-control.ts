/*
 * Turns the description of one preference row into elements that read from and write to `prefs`.
 * `buildPreferenceRow` lets `buildParts` choose a builder by the row's type, then adds the id, the
 * label and the help text. Builders leave their controls unfilled, because the first `update()`
 * copies the stored values into them. A change by the user goes the other way: the event handler
 * stores it, and number and text fields then refresh to show what was really stored.
 */
import type { App } from '../../core/app';
import type { Prefs } from '../../core/prefs';
import { blockControlsIn } from '../../core/ui/controls/block-control';
import { buildElement } from '../../core/ui/element';
import { readNumber } from '../../core/ui/form';
import { buildNumberField } from '../../core/ui/number-field';
import type {
  CheckNumberRow,
  ChoiceRow,
  NumberRow,
  OptionValue,
  PreferenceRow,
  PrefKey,
  TextRow,
} from './rows';

export interface RowControl {
  readonly el: HTMLElement;
  readonly row: PreferenceRow;
  /** Shows the current value. */
  refresh(): void;
}

interface RowParts {
  /** The label beside the control, or an element that contains it. */
  readonly label?: HTMLElement | string;
  readonly control: HTMLElement;
  /** The element that the label and the help text refer to. Default: `control`. */
  readonly field?: HTMLElement;
  refresh?(): void;
}

/**
 * Never reset, so the ids stay unique when rows are built again for another page.
 */
let rowCount = 0;

/** Builds the control of a row, which stores every change at once. `signal` is aborted when the page is left. */
export function buildPreferenceRow(app: App, row: PreferenceRow, signal: AbortSignal): RowControl {
  const { prefs } = app;
  // `field` differs from `control` where the control is only a wrapper: a check row has a `label`
  // as its control and the check box inside it as its field. `refresh` is detached from its object
  // here, so the one of a custom control must not rely on `this`.
  const { label, control, field = control, refresh = () => {} } = buildParts(app, row, signal);
  // The count must rise after `buildParts`, because `buildRadios` uses `rowCount + 1` to get the
  // number that this row is about to receive.
  const id = `pref-${++rowCount}`;
  field.id = id;
  const help = row.help && buildElement('p.help', { id: `${id}-help` }, row.help);
  if (help) field.setAttribute('aria-describedby', help.id);
  // A check row and a radio row return no label, since their control already contains it.
  const name = typeof label === 'string' ? buildElement('label.name', { for: id }, label) : label;
  const el = buildElement(`div.preference.${row.type}`, name, control, help);
  // Blocking comes after the refresh, which can replace options or change `disabled`. `enabledIf`
  // is evaluated only here, and the handlers of the builders call just their own refresh. A row
  // that depends on another setting therefore follows it only when someone calls the returned
  // `refresh`.
  const update = () => {
    refresh();
    if (row.enabledIf) blockControlsIn(el, row, !row.enabledIf(prefs));
  };
  update();
  return { el, row, refresh: update };
}

function buildParts(app: App, row: PreferenceRow, signal: AbortSignal): RowParts {
  const { prefs } = app;
  switch (row.type) {
    case 'check': {
      const box = buildElement('input', {
        type: 'checkbox',
        onchange: () => prefs.set(row.key, box.checked),
      });
      const refresh = () => {
        box.checked = prefs.get(row.key);
      };
      return { control: buildElement('label.check', box, row.label), field: box, refresh };
    }
    case 'checkNumber':
      return buildCheckNumber(prefs, row);
    case 'select':
      return buildChoiceList(prefs, row);
    case 'radio':
      return buildRadios(prefs, row);
    case 'number':
      return buildNumber(prefs, row);
    case 'slider':
      return buildSlider(prefs, row);
    case 'text':
      return buildText(prefs, row);
    case 'custom': {
      const { el, refresh } = row.render(app, signal);
      // The label of a bare row is left out of the page, but remains in the row for the search.
      if (row.bare) return { control: el, refresh };
      return { label: buildElement('span.name', row.label), control: el, refresh };
    }
  }
}

function buildCheckNumber(
  prefs: Prefs,
  { key, numKey, label, min, max, step, unit }: CheckNumberRow,
): RowParts {
  const box = buildElement('input', {
    type: 'checkbox',
    onchange() {
      prefs.set(key, box.checked);
      // The refresh enables or disables the number field to match the box.
      refresh();
    },
  });
  const number = buildNumberField({ min, max, step, 'aria-label': `${label} (${unit})` });
  number.addEventListener('change', () => {
    prefs.set(numKey, readNumber(number, prefs.get(numKey)));
    refresh();
  });
  const refresh = () => {
    box.checked = prefs.get(key);
    number.value = String(prefs.get(numKey));
    // The number keeps showing its stored value while the box is off; it just can't be edited.
    number.disabled = !box.checked;
  };
  const control = buildElement(
    'div.field',
    buildElement('label.check', box, label),
    number,
    buildElement('span.unit', unit),
  );
  return { control, field: box, refresh };
}

function buildChoiceList(prefs: Prefs, row: ChoiceRow): RowParts {
  const select = buildElement('select', { onchange: () => writeChoice(prefs, row, select.value) });
  // Builds the options anew each time, so that an entry added for an unknown value disappears once
  // a known one is stored. With the options 5 and 10 and a stored 7, the list shows 5, 10 and 7;
  // after 10 is stored, the next refresh leaves 5 and 10.
  const refresh = () => {
    const value = String(readChoice(prefs, row));
    const options = row.options.map(([option, label]) => [String(option), label]);
    // Keeps an unknown value, such as one from a settings file, until the user chooses another.
    if (!options.some(([option]) => option === value)) options.push([value, value]);
    select.replaceChildren(
      ...options.map(([option, label]) => buildElement('option', { value: option }, label)),
    );
    // Must follow the replacement of the options, since a list can only select an option that it
    // contains.
    select.value = value;
  };
  return { label: row.label, control: select, refresh };
}

function buildRadios(prefs: Prefs, row: ChoiceRow): RowParts {
  // Radio buttons with the same name exclude each other, so each row needs a name of its own.
  const name = `pref-choice-${rowCount + 1}`;
  const buttons = row.options.map(([value, label]) => ({
    value,
    label,
    button: buildElement('input', {
      type: 'radio',
      name,
      value: String(value),
      onchange: () => writeChoice(prefs, row, String(value)),
    }),
  }));
  const refresh = () => {
    const chosen = String(readChoice(prefs, row));
    // A stored value that matches no option leaves all buttons unchecked; unlike the list, no
    // entry is added for it.
    for (const { button, value } of buttons) button.checked = String(value) === chosen;
  };
  const control = buildElement(
    'fieldset.choices',
    buildElement('legend.name', row.label),
    buttons.map(({ button, label }) => buildElement('label.check', button, label)),
  );
  return { control, refresh };
}

function buildNumber(prefs: Prefs, { key, label, min, max, step, unit }: NumberRow): RowParts {
  const number = buildNumberField({ min, max, step });
  const refresh = () => {
    number.value = String(prefs.get(key));
  };
  number.addEventListener('change', () => {
    prefs.set(key, readNumber(number, prefs.get(key)));
    refresh();
  });
  const control = buildElement('div.field', number, unit && buildElement('span.unit', unit));
  return { label, control, field: number, refresh };
}

function buildSlider(prefs: Prefs, { key, label, min, max, step, unit }: NumberRow): RowParts {
  const slider = buildElement('input', { type: 'range', min, max, step });
  // The row's label refers to the slider, so the number field needs a name of its own for screen
  // readers.
  const number = buildNumberField({ min, max, step, 'aria-label': unit ? `${label} (${unit})` : label });
  const refresh = () => {
    // Both fields receive the same string from `prefs`, not each other's adjusted value.
    slider.value = number.value = String(prefs.get(key));
  };
  const write = (field: HTMLInputElement) => {
    prefs.set(key, readNumber(field, prefs.get(key)));
    refresh();
  };
  // `input` fires during the drag, so the setting follows the slider live. The number field waits
  // for `change`; otherwise typing 120 would store 1 and 12 on the way.
  slider.addEventListener('input', () => write(slider));
  number.addEventListener('change', () => write(number));
  const control = buildElement('div.field', slider, number, buildElement('span.unit', unit));
  return { label, control, field: slider, refresh };
}

function buildText(prefs: Prefs, { key, label, maxLength = 80 }: TextRow): RowParts {
  const text = buildElement('input', { type: 'text', maxLength });
  const refresh = () => {
    text.value = prefs.get(key);
  };
  text.addEventListener('change', () => {
    const value = text.value.trim();
    if (value) prefs.set(key, value);
    else prefs.reset([key]);
    refresh();
  });
  return { label, control: text, refresh };
}

function readChoice(prefs: Prefs, { key, member }: ChoiceRow): unknown {
  const value: unknown = prefs.get(key);
  // With a `member`, the setting must hold an object; null would throw here.
  return member ? (value as Record<string, unknown>)[member] : value;
}

function writeChoice(prefs: Prefs, row: ChoiceRow, text: string): void {
  // Controls only deliver text, so the option is found by its text and stored with its original
  // type: `'48000'` stores the number 48000 if the option is a number. Text that matches no option
  // stores nothing.
  const option = row.options.find(([value]) => String(value) === text);
  if (option) store(prefs, row, option[0]);
}

function store(prefs: Prefs, { key, member }: ChoiceRow, value: OptionValue): void {
  // Copies the record instead of changing it in place, and keeps its other members: `{ format:
  // 'wav', bits: 16 }` with the member `bits` and the value 24 becomes `{ format: 'wav', bits: 24
  // }`.
  const stored = member ? { ...(prefs.get(key) as object), [member]: value } : value;
  prefs.set(key as PrefKey, stored as never);
}
