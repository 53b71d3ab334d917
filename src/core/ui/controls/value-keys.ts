interface KeyedValue {
  /** Where a key takes the value, or nothing for a key that is not for it. */
  next(event: KeyboardEvent): number | null | undefined;
  getValue(): number;
  input(value: number): void;
  commit(value: number): void;
}

/**
 * Changes a value by keys. What a key does while it is held is one way to where it is let go, as a drag is: a step of
 * its own for each would leave nothing else to undo.
 */
export function onValueKeys(element: HTMLElement, { next, getValue, input, commit }: KeyedValue): void {
  let held = false;
  const letGo = () => {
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
  element.addEventListener('keyup', letGo);
  element.addEventListener('blur', letGo);
}
