import { blockControlsIn } from '../../core/ui/controls/blocking';
import type { EffectValues } from '../../effects/params';
import type { EffectDialogContext } from '../editor';

/** Enables what is in the element only while the values fulfil a condition. Conditions may lie in one another. */
export function enableWhen<Of extends HTMLElement>(
  context: EffectDialogContext,
  element: Of,
  predicate: (values: EffectValues) => unknown,
): Of {
  const reason = {};
  follow(context, (values) => {
    const enabled = Boolean(predicate(values));
    element.classList.toggle('fx-disabled', !enabled);
    blockControlsIn(element, reason, !enabled);
  });
  return element;
}

/** Shows the element only while the values fulfil a condition. */
export function showWhen<Of extends HTMLElement>(
  context: EffectDialogContext,
  element: Of,
  predicate: (values: EffectValues) => unknown,
): Of {
  follow(context, (values) => {
    element.hidden = !predicate(values);
  });
  return element;
}

/** Calls the listener with the values as they are, and again after every change. */
export function follow(context: EffectDialogContext, listener: (values: EffectValues) => void): void {
  context.subscribe(listener);
  listener(context.values);
}
