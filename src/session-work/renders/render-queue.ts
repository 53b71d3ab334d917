import type { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { isCancellation } from '../../core/command';
import { failureText } from '../../core/failure-text';
import type { SessionDocument } from '../../session/document';
import { type DerivedRenders, isEditedRender, type PoolSource } from '../../session/pool';
import { tellProgress } from '../tell-progress';

export interface DerivedRender {
  /** What it is made from, with audio. */
  readonly original: PoolSource;
  readonly source: PoolSource;
  readonly signal: AbortSignal;
  onProgress(fraction: number): void;
}

/** In bytes: what finished renders may take that only undo can bring back. */
const mostForUndo = 2 ** 28;

/**
 * Renders the stretches of a session one after another, in the order in which they were asked for. What no clip
 * plays any more is dropped, and what has changed meanwhile is rendered again.
 */
export class RenderQueue implements DerivedRenders {
  readonly #app: App;
  readonly #session: SessionDocument;
  readonly #render: (work: DerivedRender) => Promise<readonly SampleChannel[]>;
  #keys: string[] = [];
  #running: { readonly key: string; readonly aborting: AbortController } | null = null;
  /** Settles when nothing is left to do. */
  #idle: { readonly promise: Promise<void>; readonly resolve: () => void } | null = null;

  constructor(
    app: App,
    session: SessionDocument,
    render: (work: DerivedRender) => Promise<readonly SampleChannel[]>,
  ) {
    this.#app = app;
    this.#session = session;
    this.#render = render;
  }

  get busy(): boolean {
    return this.#running !== null || this.#keys.length > 0;
  }

  whenIdle(): Promise<void> {
    return this.#idle?.promise ?? Promise.resolve();
  }

  /** Takes in a source that is pending. */
  add(key: string): void {
    if (this.#running?.key === key || this.#keys.includes(key)) return;
    this.#keys.push(key);
    this.#idle ??= promiseIdle();
    // What asked for it has yet to put it into the session.
    if (!this.#running) queueMicrotask(() => this.#next());
  }

  /** Ends the render under way. Its source stays pending. */
  cancel(): void {
    this.#keys = [];
    this.#running?.aborting.abort();
  }

  #next(): void {
    if (this.#running) return;
    const { pool, usedSources } = this.#session;
    const isWanted = (key: string) => usedSources.has(key) && pool.get(key)?.pending;
    let key = this.#keys.shift();
    while (key !== undefined && !isWanted(key)) key = this.#keys.shift();
    if (key !== undefined) {
      void this.#run(key);
      return;
    }
    this.#idle?.resolve();
    this.#idle = null;
  }

  async #run(key: string): Promise<void> {
    const aborting = new AbortController();
    this.#running = { key, aborting };
    const source = this.#session.pool.get(key)!;
    const original = this.#session.pool.get(source.derived!.from);
    try {
      if (!original || original.channels.length === 0) throw new Error('The original audio is offline.');
      const { signal } = aborting;
      const label = `Stretching ${original.name || 'clip'}`;
      const onProgress = tellProgress(this.#app, label);
      const channels = await this.#render({ original, source, signal, onProgress });
      if (signal.aborted) return;
      if (this.#session.pool.get(key)?.derived?.fromRef === original.channels) {
        this.#session.pool.setRender(key, channels);
        this.#session.fitClips(key);
        this.#app.setStatus(`${label} done`);
      } else this.#keys.push(key);
    } catch (error) {
      if (isCancellation(error)) return;
      console.error('[stretch]', error);
      this.#session.pool.markRenderFailed(key);
      const name = original?.name || 'the clip';
      this.#app.notify(`Could not stretch ${name}: ${failureText(error)}`, { error: true });
    } finally {
      this.#running = null;
      this.#letGo();
      this.#next();
    }
  }

  /** Whoever tries one length after another leaves a render of each. The oldest go, and are made anew when undone to. */
  #letGo(): void {
    const { pool, usedSources } = this.#session;
    let bytes = 0;
    for (const source of [...pool.values()].reverse()) {
      const { id, channels, derived, docId } = source;
      if (!derived || derived.remix || docId || channels.length === 0 || usedSources.has(id)) continue;
      if (isEditedRender(source)) continue;
      bytes += channels.length * channels[0].length * Float32Array.BYTES_PER_ELEMENT;
      if (bytes > mostForUndo) pool.evictRender(id);
    }
  }
}

function promiseIdle() {
  let resolve = () => {};
  const promise = new Promise<void>((settle) => {
    resolve = settle;
  });
  return { promise, resolve };
}
