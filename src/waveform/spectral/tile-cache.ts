interface Entry<Value> {
  value: Value;
  bytes: number;
}

/** An LRU cache with a limit in bytes. */
export class ByteBudgetCache<Value> {
  readonly budget: number;
  /** Called with each evicted, deleted or replaced value. */
  readonly onEvict: (value: Value, key: string) => void;
  bytes = 0;
  /** Least recently used first. */
  readonly map = new Map<string, Entry<Value>>();

  constructor(budget: number, onEvict: (value: Value, key: string) => void) {
    this.budget = budget;
    this.onEvict = onEvict;
  }

  /** Adds a value, then evicts others if the budget is exceeded. Keys in `keep` are never evicted. */
  set(key: string, value: Value, bytes: number, keep?: ReadonlySet<string>): void {
    this.delete(key);
    this.map.set(key, { value, bytes });
    this.bytes += bytes;
    this.trim(keep);
  }

  get(key: string): Value | undefined {
    const entry = this.map.get(key);
    if (!entry) return undefined;
    this.map.delete(key);
    this.map.set(key, entry);
    return entry.value;
  }

  /** Returns a value without marking it as used. */
  peek(key: string): Value | undefined {
    return this.map.get(key)?.value;
  }

  has(key: string): boolean {
    return this.map.has(key);
  }

  delete(key: string): void {
    const entry = this.map.get(key);
    if (!entry) return;
    this.map.delete(key);
    this.bytes -= entry.bytes;
    this.onEvict(entry.value, key);
  }

  trim(keep?: ReadonlySet<string>): void {
    for (const key of this.map.keys()) {
      if (this.bytes <= this.budget) return;
      if (!keep?.has(key)) this.delete(key);
    }
  }

  clear(): void {
    for (const key of [...this.map.keys()]) this.delete(key);
  }
}
