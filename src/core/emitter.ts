type Listener<Arguments extends unknown[]> = (...args: Arguments) => void;

/** Maps each event name to the arguments its listeners receive. */
export type EventMap<Events> = { [Name in keyof Events]: unknown[] };

/**
 * The observer base of every stateful object that others watch. An emit works on a snapshot:
 * a listener removed while it runs is still called once, one added is not.
 */
export class Emitter<Events extends EventMap<Events>> {
  readonly #listeners = new Map<keyof Events, Set<Listener<never>>>();

  /** Calls `listener` on every `event` from now on. Returns a function that ends it. */
  on<Name extends keyof Events>(event: Name, listener: Listener<Events[Name]>): () => void {
    let listeners = this.#listeners.get(event);
    if (!listeners) this.#listeners.set(event, (listeners = new Set()));
    listeners.add(listener);
    return () => {
      listeners.delete(listener);
    };
  }

  /** Calls `listener` on the next `event` only. The returned function cancels it before that. */
  once<Name extends keyof Events>(event: Name, listener: Listener<Events[Name]>): () => void {
    const off = this.on(event, (...args) => {
      off();
      listener(...args);
    });
    return off;
  }

  emit<Name extends keyof Events>(event: Name, ...args: Events[Name]): void {
    const listeners = this.#listeners.get(event);
    if (!listeners) return;
    for (const listener of [...listeners]) (listener as Listener<Events[Name]>)(...args);
  }
}
