import type { EffectValues } from '../effects/params';

/**
 * Remembers the values that a control set out from. What is linked to it is worked out from there: from step to step,
 * roundings would add up, and whatever the end of a range holds back would lose its distance.
 */
export class LinkedDrag<Values = EffectValues> {
  #id = '';
  #start?: Values;
  #result?: Values;

  /** Once anything else has changed the values, the control sets out anew. */
  startValues(id: string, current: Values): Values {
    const start = id === this.#id && current === this.#result ? (this.#start ?? current) : current;
    this.#id = id;
    this.#start = start;
    return start;
  }

  /** Tells where the control has brought the values. */
  setResult(values: Values): void {
    this.#result = values;
  }
}
