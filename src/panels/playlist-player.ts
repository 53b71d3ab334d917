import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import { Emitter } from '../core/emitter';
import { markerRanges, type PlaylistPass } from './playlist';

/** A pass counts as completed if playback stops within this distance of its end. */
const endToleranceSeconds = 0.25;

/**
 * Plays the passes of a playlist in sequence through the App's transport. It ends when the user stops, or plays
 * something else.
 */
export class PlaylistPlayer extends Emitter<{ change: [] }> {
  readonly #app: App;
  #document: AppDocument | null = null;
  #passes: readonly PlaylistPass[] = [];
  #index = -1;
  /** The current pass. */
  current: PlaylistPass | undefined;
  /** The pass that is being started. Transport events during that come from the player itself. */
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
    return this.#passes.length > 0;
  }

  /** Returns false if there is nothing to play. */
  start(document: AppDocument, passes: readonly PlaylistPass[]): boolean {
    this.stop();
    if (passes.length === 0) return false;
    if (this.#app.engine.playing) this.#app.stop();
    this.#document = document;
    this.#passes = passes;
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
    this.#passes = [];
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

  /** Returns the next pass whose marker still exists, at the marker's current position. */
  #nextPass(): PlaylistPass | undefined {
    const { state, length = 0 } = this.#document ?? {};
    const ranges = markerRanges(state?.markers ?? [], length);
    while (++this.#index < this.#passes.length) {
      const pass = this.#passes[this.#index];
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
    // The engine emits "stopped" before "ended", which may start the next pass.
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
    /** A playlist was changed outside of the Playlist panel. */
    playlist: [document: AppDocument];
  }
}
