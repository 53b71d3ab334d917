interface ValueOptions {
  value: number;
  onInput?(value: number): void;
  onChange?(value: number): void;
}

/** The number that a control holds and shows. `input` is for values on the way, `commit` for those that are to stay. */
export function createControlValue(options: ValueOptions, show: (value: number) => void) {
  let { value } = options;
  const getValue = () => value;
  /** Tells nobody. */
  const setValue = (next: number) => {
    value = next;
    show(value);
  };
  const input = (next: number) => {
    if (!Number.isFinite(next) || next === value) return;
    setValue(next);
    options.onInput?.(value);
  };
  const commit = (next: number) => {
    if (!Number.isFinite(next)) return;
    setValue(next);
    options.onChange?.(value);
  };
  show(value);
  return { getValue, setValue, input, commit };
}
