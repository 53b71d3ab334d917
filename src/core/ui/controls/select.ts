import { buildElement } from '../element';

export interface SelectOptions {
  value?: string | number;
  options: readonly { readonly value: string | number; readonly label: string }[];
  /** Called with the selected value as a string. */
  onChange?(value: string): void;
  label?: string;
  className?: string;
}

/** A select element with a callback. */
export function createSelect({
  value,
  options,
  onChange,
  label,
  className,
}: SelectOptions): HTMLSelectElement {
  const select = buildElement(
    'select',
    { class: className, 'aria-label': label, onchange: () => onChange?.(select.value) },
    options.map((option) =>
      buildElement(
        'option',
        { value: option.value, selected: String(option.value) === String(value) },
        option.label,
      ),
    ),
  );
  return select;
}
