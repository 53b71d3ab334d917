import type { App } from './app';
import type { AppDocument, PlaybackGraph } from './documents/document';

/** The maximum delay until a moved control is audible. */
const maxLiveDelayMs = 40;

/** Keeps the engine's graph in step with the document that plays. */
export class GraphSync {
  /** The graph that the engine got last. */
  playback: PlaybackGraph | null = null;
  /** The graph before an edit that is still to be synced. Undefined: there is none. */
  #before: PlaybackGraph | null | undefined;
  #nextFrame: ReturnType<typeof setTimeout> | undefined;
  readonly #app: App;
  readonly #document: () => AppDocument | null;

  constructor(app: App, document: () => AppDocument | null) {
    this.#app = app;
    this.#document = document;
  }

  /** Whether an edit is still to be synced. */
  get hasPendingEdit(): boolean {
    return this.#before !== undefined;
  }

  /** Gives the engine the current graph, if that has changed. */
  sync(): void {
    const { documentKinds, engine } = this.#app;
    const document = this.#document();
    const playback =
      (document && documentKinds.get(document.kind)?.graph?.(this.#app, document)) ??
      silence(document?.sampleRate ?? engine.rate);
    if (playback === this.playback) return;
    this.playback = playback;
    engine.setGraph(playback.graph, playback.sources);
  }

  /** Syncs an edit at once, for playback that starts in the middle of it. */
  flush(): void {
    if (!this.hasPendingEdit) return;
    this.#before = undefined;
    this.sync();
  }

  /** Syncs once for all the changes that an edit makes. `synced` gets what the engine had before. */
  queueSync(synced: (before: PlaybackGraph | null) => void): void {
    if (this.hasPendingEdit) return;
    this.#before = this.playback;
    queueMicrotask(() => {
      const before = this.#before;
      if (before === undefined) return;
      this.#before = undefined;
      this.sync();
      synced(before);
    });
  }

  /**
   * Syncs with the next display frame, for controls that are being moved. Hidden pages have no frames, but faders of
   * a controller can move there, too.
   */
  syncNextFrame(): void {
    if (this.#nextFrame !== undefined) return;
    const sync = () => {
      cancelAnimationFrame(frame);
      clearTimeout(this.#nextFrame);
      this.#nextFrame = undefined;
      this.sync();
    };
    const frame = requestAnimationFrame(sync);
    this.#nextFrame = setTimeout(sync, maxLiveDelayMs);
  }
}

function silence(rate: number): PlaybackGraph {
  return { graph: { rate, tracks: [], master: { gain: 1 } }, sources: new Map() };
}
