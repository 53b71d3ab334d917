/** Memoizes a value for each object. The cached value is used as long as all other inputs are the same, too. */
export class WeakMemo<Key extends object, Value> {
  readonly #entries = new WeakMap<Key, { inputs: readonly unknown[]; value: Value }>();

  get(key: Key, inputs: readonly unknown[], make: () => Value): Value {
    const entry = this.#entries.get(key);
    const isValid =
      entry?.inputs.length === inputs.length && entry.inputs.every((one, i) => one === inputs[i]);
    if (entry && isValid) return entry.value;
    const value = make();
    this.#entries.set(key, { inputs, value });
    return value;
  }
}
