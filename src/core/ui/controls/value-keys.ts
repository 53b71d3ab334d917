interface ValueKeyOptions {
  /** Returns the value after a key press, or nothing if the key is not handled. */
  next(event: KeyboardEvent): number | null | undefined;
  getValue(): number;
  input(value: number): void;
  commit(value: number): void;
}

/**
 * Changes a value by keys. The repeats of a held key are a single change, like a drag: `commit` is called on its
 * release. Otherwise, they would fill the undo history.
 */
export function onValueKeys(element: HTMLElement, { next, getValue, input, commit }: ValueKeyOptions): void {
  let held = false;
  const release = () => {
    if (held) commit(getValue());
    held = false;
  };
  element.addEventListener('keydown', (event) => {
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    const value = next(event);
    if (value === undefined || value === null || !Number.isFinite(value)) return;
    event.preventDefault();
    event.stopPropagation();
    held ||= event.repeat;
    if (held) input(value);
    else commit(value);
  });
  element.addEventListener('keyup', release);
  element.addEventListener('blur', release);
}
