import type { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { isCancellation } from '../../core/command';
import { failureText } from '../../core/failure-text';
import type { SessionDocument } from '../../session/document';
import { type DerivedRenders, isEditedRender, type PoolSource } from '../../session/pool';
import { reportProgress } from '../report-progress';

export interface DerivedRender {
  /** The original source, which has audio. */
  readonly original: PoolSource;
  readonly source: PoolSource;
  readonly signal: AbortSignal;
  onProgress(fraction: number): void;
}

/** The memory for renders that only undo can bring back, in bytes. */
const maxUndoBytes = 2 ** 28;

/**
 * Renders the time-stretched sources of a session one after another. Skips those that no clip plays any more, and
 * repeats those whose original has changed in the meantime.
 */
export class RenderQueue implements DerivedRenders {
  readonly #app: App;
  readonly #session: SessionDocument;
  readonly #render: (work: DerivedRender) => Promise<readonly SampleChannel[]>;
  #keys: string[] = [];
  #running: { readonly key: string; readonly abortController: AbortController } | null = null;
  /** Settles when the queue is empty. */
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

  /** Adds a pending source. */
  add(key: string): void {
    if (this.#running?.key === key || this.#keys.includes(key)) return;
    this.#keys.push(key);
    this.#idle ??= promiseIdle();
    // The caller has yet to add the clip that uses it.
    if (!this.#running) queueMicrotask(() => this.#next());
  }

  /** Cancels all renders. Their sources stay pending. */
  cancel(): void {
    this.#keys = [];
    this.#running?.abortController.abort();
  }

  #next(): void {
    if (this.#running) return;
    const { pool, usedSources } = this.#session;
    const isNeeded = (key: string) => usedSources.has(key) && pool.get(key)?.pending;
    let key = this.#keys.shift();
    while (key !== undefined && !isNeeded(key)) key = this.#keys.shift();
    if (key !== undefined) {
      void this.#run(key);
      return;
    }
    this.#idle?.resolve();
    this.#idle = null;
  }

  async #run(key: string): Promise<void> {
    const abortController = new AbortController();
    this.#running = { key, abortController };
    const source = this.#session.pool.get(key)!;
    const original = this.#session.pool.get(source.derived!.from);
    try {
      if (!original || original.channels.length === 0) throw new Error('The original audio is offline.');
      const { signal } = abortController;
      const label = `Stretching ${original.name || 'clip'}`;
      const onProgress = reportProgress(this.#app, label);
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
      this.#evictRenders();
      this.#next();
    }
  }

  /**
   * Evicts the oldest renders that no clip plays, since trying out settings leaves one for each. Undo renders them
   * again.
   */
  #evictRenders(): void {
    const { pool, usedSources } = this.#session;
    let bytes = 0;
    for (const source of [...pool.values()].reverse()) {
      const { id, channels, derived, docId } = source;
      if (!derived || derived.remix || docId || channels.length === 0 || usedSources.has(id)) continue;
      if (isEditedRender(source)) continue;
      bytes += channels.length * channels[0].length * Float32Array.BYTES_PER_ELEMENT;
      if (bytes > maxUndoBytes) pool.evictRender(id);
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
