const blockReasons = new WeakMap<Element, Set<object>>();

/**
 * Disables a control for a reason, or removes that reason. The control is enabled when no reason is left, so that
 * nested conditions are independent of each other.
 */
export function blockControl(control: Element, reason: object, blocked: boolean): void {
  const reasons = blockReasons.get(control) ?? new Set();
  if (blocked) reasons.add(reason);
  else reasons.delete(reason);
  blockReasons.set(control, reasons);
  (control as HTMLButtonElement).disabled = reasons.size > 0;
}

/** Like `blockControl`, for all controls in an element, or the element itself. */
export function blockControlsIn(element: Element, reason: object, blocked: boolean): void {
  const controls = 'input, select, button, textarea';
  if (element.matches(controls)) blockControl(element, reason, blocked);
  for (const control of element.querySelectorAll(controls)) blockControl(control, reason, blocked);
}
