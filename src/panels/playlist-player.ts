import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import { Emitter } from '../core/emitter';
import { markerRanges, type PlaylistPass } from './playlist';

/** How far from a pass's end playback may stop and still count as having played it. */
const endToleranceSeconds = 0.25;

/**
 * Plays one pass of a playlist after the other through the App's transport. It gives way at once when the user
 * stops, or plays something else.
 */
export class PlaylistPlayer extends Emitter<{ change: [] }> {
  readonly #app: App;
  #document: AppDocument | null = null;
  #queue: readonly PlaylistPass[] = [];
  #index = -1;
  /** The pass that plays. */
  current: PlaylistPass | undefined;
  /** The pass that is being started: what the transport reports meanwhile is the player's own doing. */
  #starting: PlaylistPass | null = null;
  #endedEarly = false;

  constructor(app: App) {
    super();
    this.#app = app;
    app.engine.on('ended', (frame) => this.#passEnded(frame));
    app.on('transport', (state) => this.#handleTransport(state));
    app.on('active', (document) => {
      if (document !== this.#document) this.stop();
    });
  }

  get running(): boolean {
    return this.#queue.length > 0;
  }

  /** False when there is nothing to play. */
  start(document: AppDocument, passes: readonly PlaylistPass[]): boolean {
    this.stop();
    if (passes.length === 0) return false;
    if (this.#app.engine.playing) this.#app.stop();
    this.#document = document;
    this.#queue = passes;
    void this.#playNext();
    return true;
  }

  stop(): void {
    if (!this.running) return;
    this.#finish();
    if (this.#app.engine.playing) this.#app.stop();
  }

  #finish(): void {
    this.#document = null;
    this.#queue = [];
    this.#index = -1;
    this.current = undefined;
    this.#starting = null;
    this.emit('change');
  }

  async #playNext(): Promise<void> {
    const { active } = this.#app;
    const pass = this.#nextPass();
    if (!pass || active !== this.#document) {
      this.#finish();
      return;
    }
    this.current = pass;
    this.#starting = pass;
    this.#endedEarly = false;
    this.emit('change');
    await this.#app.play({ from: pass.start, to: pass.end });
    if (this.#starting !== pass) return;
    this.#starting = null;
    if (this.#endedEarly) void this.#playNext();
    else if (!this.#app.transport.plays(active)) this.stop();
  }

  /** The next pass whose marker is still there, at the place that edits have given it since the playlist began. */
  #nextPass(): PlaylistPass | undefined {
    const { state, length = 0 } = this.#document ?? {};
    const ranges = markerRanges(state?.markers ?? [], length);
    while (++this.#index < this.#queue.length) {
      const pass = this.#queue[this.#index];
      const range = ranges.get(pass.markerId);
      if (range) return { ...pass, ...range };
    }
  }

  #passEnded(frame: number): void {
    if (!this.current) return;
    if (this.#starting) {
      this.#endedEarly = true;
      return;
    }
    const tolerance = endToleranceSeconds * (this.#document?.sampleRate ?? 48000);
    const end = this.#app.transport.plan?.to ?? this.current.end;
    if (Math.abs(frame - end) <= tolerance) void this.#playNext();
    else this.stop();
  }

  #handleTransport(state: string): void {
    if (!this.running || this.#starting) return;
    if (state === 'playing') {
      this.stop();
      return;
    }
    // The engine reports "stopped" before it says that the pass has ended, which may start the next one.
    setTimeout(() => {
      if (!this.#starting && !this.#app.engine.playing) this.stop();
    });
  }
}

declare module '../core/services' {
  interface AppServices {
    playlistPlayer?: PlaylistPlayer;
  }
  interface AppEvents {
    /** A document's playlist was changed from outside the Playlist panel. */
    playlist: [document: AppDocument];
  }
}
