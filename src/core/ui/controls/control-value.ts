interface ValueOptions {
  value: number;
  onInput?(value: number): void;
  onChange?(value: number): void;
}

/** Creates the value of a control. `input` sets it during a drag, `commit` sets the final value. */
export function createControlValue(options: ValueOptions, show: (value: number) => void) {
  let { value } = options;
  const getValue = () => value;
  /** Sets the value without a callback. */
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
