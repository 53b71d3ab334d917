type Listener<Arguments extends unknown[]> = (...args: Arguments) => void;

/** Maps each event name to the arguments its listeners receive. */
export type EventMap<Events> = { [Name in keyof Events]: unknown[] };

/**
 * The base class of objects with events. `emit` calls a snapshot of the listeners: one that is removed meanwhile is
 * still called, one that is added is not.
 */
export class Emitter<Events extends EventMap<Events>> {
  readonly #listeners = new Map<keyof Events, Set<Listener<never>>>();

  /** Adds a listener. Returns a function that removes it. */
  on<Name extends keyof Events>(event: Name, listener: Listener<Events[Name]>): () => void {
    let listeners = this.#listeners.get(event);
    if (!listeners) this.#listeners.set(event, (listeners = new Set()));
    listeners.add(listener);
    return () => {
      listeners.delete(listener);
    };
  }

  /** Adds a listener for the next event only. Returns a function that removes it. */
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
