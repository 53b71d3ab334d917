import type { App } from './app';
import type { AppDocument, PlaybackGraph } from './documents/document';

/** How late a move of a live control may be heard. */
const longestLiveDelayMs = 40;

/** Keeps the engine in step with what a document sounds like. */
export class HeardSound {
  /** What the engine has. */
  playback: PlaybackGraph | null = null;
  /** What it had before the edits of this moment. Undefined: there are none. */
  #before: PlaybackGraph | null | undefined;
  #nextFrame: ReturnType<typeof setTimeout> | undefined;
  readonly #app: App;
  readonly #document: () => AppDocument | null;

  constructor(app: App, document: () => AppDocument | null) {
    this.#app = app;
    this.#document = document;
  }

  /** An edit is going on that the engine has not heard of. */
  get isBehind(): boolean {
    return this.#before !== undefined;
  }

  /** For when something enters or leaves the mix. */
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

  /** For whoever plays in the middle of an edit. */
  catchUp(): void {
    if (!this.isBehind) return;
    this.#before = undefined;
    this.sync();
  }

  /** An edit is several changes, of its history and of what follows from it. They make one graph. */
  syncSoon(synced: (before: PlaybackGraph | null) => void): void {
    if (this.isBehind) return;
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
   * At the next display frame, for what changes with every move of a hand. Out of sight there are no frames, and a
   * controller's faders move there, too.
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
    this.#nextFrame = setTimeout(sync, longestLiveDelayMs);
  }
}

function silence(rate: number): PlaybackGraph {
  return { graph: { rate, tracks: [], master: { gain: 1 } }, sources: new Map() };
}
