const blockers = new WeakMap<Element, Set<object>>();

/**
 * Disables a control for one reason, or lifts that reason. It works again once nothing else blocks it, so that
 * conditions within conditions need not know of each other.
 */
export function blockControl(control: Element, reason: object, blocked: boolean): void {
  const reasons = blockers.get(control) ?? new Set();
  if (blocked) reasons.add(reason);
  else reasons.delete(reason);
  blockers.set(control, reasons);
  (control as HTMLButtonElement).disabled = reasons.size > 0;
}

/** The same for every control in an element, and for the element itself if it is one. */
export function blockControlsIn(element: Element, reason: object, blocked: boolean): void {
  const controls = 'input, select, button, textarea';
  if (element.matches(controls)) blockControl(element, reason, blocked);
  for (const control of element.querySelectorAll(controls)) blockControl(control, reason, blocked);
}
