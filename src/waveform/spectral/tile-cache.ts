interface Entry<Value> {
  value: Value;
  bytes: number;
}

/** Keeps what was used last, up to a number of bytes. */
export class ByteBudgetCache<Value> {
  readonly budget: number;
  /** Called with every value that leaves. */
  readonly onEvict: (value: Value, key: string) => void;
  bytes = 0;
  /** Oldest use first. */
  readonly map = new Map<string, Entry<Value>>();

  constructor(budget: number, onEvict: (value: Value, key: string) => void) {
    this.budget = budget;
    this.onEvict = onEvict;
  }

  /** `keep` are keys that stay, even where there is no room for them. */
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

  /** The value, without counting as a use. */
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
