import type { EffectValues } from '../effects/params';

/**
 * Remembers the values that a control set out from. What is linked to it is worked out from there: from step to step,
 * roundings would add up, and whatever the end of a range holds back would lose its distance.
 */
export class MovingControl {
  #id = '';
  #start: EffectValues = {};
  #reached: EffectValues = {};

  /** Once anything else has changed the values, the control sets out anew. */
  startOf(id: string, current: EffectValues): EffectValues {
    if (id !== this.#id || current !== this.#reached) this.#start = current;
    this.#id = id;
    return this.#start;
  }

  /** Tells where the control has brought the values. */
  reach(values: EffectValues): void {
    this.#reached = values;
  }
}
