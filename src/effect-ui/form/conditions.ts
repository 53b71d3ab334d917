import { blockControlsIn } from '../../core/ui/controls/block-control';
import type { EffectDialogContext } from '../editor';

/** Enables the controls in an element only while the values fulfil a condition. Conditions can be nested. */
export function enableWhen<Values, Of extends HTMLElement>(
  context: EffectDialogContext<Values>,
  element: Of,
  predicate: (values: Values) => unknown,
): Of {
  const reason = {};
  watchValues(context, (values) => {
    const enabled = Boolean(predicate(values));
    element.classList.toggle('fx-disabled', !enabled);
    blockControlsIn(element, reason, !enabled);
  });
  return element;
}

/** Shows the element only while the values fulfil a condition. */
export function showWhen<Values, Of extends HTMLElement>(
  context: EffectDialogContext<Values>,
  element: Of,
  predicate: (values: Values) => unknown,
): Of {
  watchValues(context, (values) => {
    element.hidden = !predicate(values);
  });
  return element;
}

/** Calls the listener at once, and after every change of the values. */
export function watchValues<Values>(
  context: EffectDialogContext<Values>,
  listener: (values: Values) => void,
): void {
  context.subscribe(listener);
  listener(context.values);
}
