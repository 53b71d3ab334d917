import type { EffectValues } from '../effects/params';

/**
 * Remembers the values at the start of a drag. Linked values are computed from those: computed from step to step,
 * rounding errors would add up, and a value that was clamped to its range would lose its distance.
 */
export class LinkedDrag<Values = EffectValues> {
  #id = '';
  #start?: Values;
  #result?: Values;

  /** Returns the values at the start of the drag. A change by anything else starts a new one. */
  startValues(id: string, current: Values): Values {
    const start = id === this.#id && current === this.#result ? (this.#start ?? current) : current;
    this.#id = id;
    this.#start = start;
    return start;
  }

  /** Stores the result of a step. */
  setResult(values: Values): void {
    this.#result = values;
  }
}
