import type { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import type { EffectDefinition } from '../effects/definition';
import { setLinkedValue } from '../effects/linked-params';
import type { EffectValues } from '../effects/params';
import { coerceParam, normalizeValues, valuesEqual } from '../effects/values';
import type { EffectDialogContext, ReadoutListener } from './editor';

export interface TestContext extends EffectDialogContext {
  /** Tells what the effect measures, as the engine would. */
  measure(...readout: number[]): void;
  /** Sets several values at once, as a preset does. */
  load(values: EffectValues): void;
  close(): void;
}

/** What an editor sees of its dialog, without the dialog. */
export function createTestContext(
  def: EffectDefinition,
  { values = {}, doc = null, app }: { values?: EffectValues; doc?: AudioDocument | null; app?: App } = {},
): TestContext {
  let current = normalizeValues(def, values);
  const listeners: ((values: EffectValues) => void)[] = [];
  const closing: (() => void)[] = [];
  const readouts = new Set<ReadoutListener>();
  const change = (next: EffectValues) => {
    if (valuesEqual(next, current)) return;
    current = next;
    for (const listener of listeners) listener(current);
  };
  return {
    get values() {
      return current;
    },
    set(id, value) {
      const param = def.params.find((each) => each.id === id);
      if (param?.type === 'number') change(setLinkedValue(def, current, id, value));
      else if (param) change({ ...current, [id]: coerceParam(param, value) });
    },
    subscribe: (listener) => void listeners.push(listener),
    def,
    app: app as App,
    doc,
    range: doc?.editRange() ?? null,
    slotId: null,
    onClose: (action) => void closing.push(action),
    onReadout(listener) {
      readouts.add(listener);
      return () => readouts.delete(listener);
    },
    measure(...readout) {
      for (const listener of readouts) listener(readout);
    },
    load: (next) => change(normalizeValues(def, next)),
    close() {
      readouts.clear();
      for (const action of closing) action();
    },
  };
}
