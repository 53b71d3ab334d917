import type { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { EffectDefinition } from '../../effects/definition';
import { setLinkedValue } from '../../effects/linked-params';
import type { EffectValues } from '../../effects/params';
import { coerceParam, normalizeValues, valuesEqual } from '../../effects/values';
import type { EffectDialogContext, ReadoutListener } from '../editor';
import { LinkedDrag } from '../linked-drag';

export interface EditedEffectOptions<Values> {
  readonly app: App;
  readonly def: EffectDefinition<Values>;
  readonly values?: EffectValues;
  readonly doc?: AudioDocument | null;
  readonly slotId?: string | null;
}

/**
 * The values of an effect in an open dialog, and their listeners. Its functions are bound, so editors may destructure
 * them.
 */
export class EditedEffect<Values extends EffectValues = EffectValues> implements EffectDialogContext<Values> {
  readonly app: App;
  readonly def: EffectDefinition<Values>;
  readonly doc: AudioDocument | null;
  readonly range: readonly [start: number, end: number] | null;
  readonly slotId: string | null;
  #values: Values;
  readonly #drag = new LinkedDrag<Values>();
  readonly #listeners: ((values: Values) => void)[] = [];
  #closeActions: (() => void)[] = [];

  constructor({ app, def, values, doc = null, slotId = null }: EditedEffectOptions<Values>) {
    this.app = app;
    this.def = def;
    this.doc = doc;
    this.range = doc?.editRange() ?? null;
    this.slotId = slotId;
    this.#values = normalizeValues(def, values);
  }

  get values(): Values {
    return this.#values;
  }

  readonly set: EffectDialogContext<Values>['set'] = (id, value) => {
    const param = this.def.params.find((each) => each.id === id);
    if (param?.type === 'number') {
      const start = this.#drag.startValues(id, this.#values);
      this.#drag.setResult(this.#change(setLinkedValue(this.def, start, id, value)));
    } else if (param) {
      this.#change({ ...this.#values, [id]: coerceParam(param, value) });
    }
  };

  /** Replaces all values, such as by those of a preset. */
  load(values: EffectValues): void {
    this.#change(normalizeValues(this.def, values));
  }

  readonly subscribe: EffectDialogContext<Values>['subscribe'] = (listener) => {
    this.#listeners.push(listener);
  };

  readonly onClose = (action: () => void): void => {
    this.#closeActions.push(action);
  };

  readonly onReadout = (listener: ReadoutListener): (() => void) => {
    const isOwn = this.slotId
      ? (key: string) => key.endsWith(`:${this.slotId}`)
      : (key: string) => key === previewKey(this.def);
    const off = this.app.engine.on('fx-readout', (readouts) => {
      for (const [key, readout] of readouts) if (isOwn(key)) listener(readout);
    });
    this.onClose(off);
    return off;
  };

  /** Runs the actions of `onClose`, which remove all listeners. */
  close(): void {
    const actions = this.#closeActions;
    this.#closeActions = [];
    for (const action of actions) action();
  }

  /** Sets the values and returns them. If they are equal, keeps the same object. */
  #change(values: Values): Values {
    if (valuesEqual(values, this.#values)) return this.#values;
    this.#values = values;
    // A listener may change the values again. The remaining ones then get only the latest.
    for (const listener of this.#listeners) listener(this.#values);
    return values;
  }
}

/**
 * The key of the previewed effect in the processing chain. It stays the same when values change, so that the effect
 * keeps playing.
 */
export function previewKey({ id }: EffectDefinition): string {
  return `preview:${id}`;
}
