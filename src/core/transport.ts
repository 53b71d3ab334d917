import type { FrameRange } from '../engine/mix/play-path';
import { buildFileGraph } from '../waveform/file-graph';
import type { App } from './app';
import { isUserError } from './command';
import type { AppDocument } from './documents/document';
import { getBeatSeconds } from './ui/time-format';

const scrubThrottleMs = 45;
const scrubSnippetSeconds = 0.07;
const scrubStopMs = 160;

export interface PlayOptions {
  from?: number;
  /** Where to end. Playback with an end of its own also plays what Skip Selection would leave out. */
  to?: number;
  loop?: boolean;
}

/** Decides what plays, whether it loops, and where the cursor lands when it stops. */
export class Transport {
  /** Where playback started or was last put by a seek: the frame to return to. */
  playStart: number | null = null;
  /** The frame to which the next press on Stop returns. */
  pendingReturn: number | null = null;
  scrubbing = false;
  #lastScrub = Number.NEGATIVE_INFINITY;
  #scrubTimer: ReturnType<typeof setTimeout> | undefined;
  #graphRate: number | undefined;
  /** Whether the playback that runs leaves out the selection, with the setting on. */
  #skips = false;
  readonly #app: App;

  constructor(app: App) {
    this.#app = app;
    app.engine.on('ended', (frame) => {
      if (!this.scrubbing) this.#stopped(frame);
    });
    app.engine.on('notice', (message) => app.notify(message));
    app.on('doc-change', (document, { kind }) => this.#followDocument(document, kind));
    app.on('prefs', (key) => {
      if (key === 'skipSelection') this.#followSkip();
    });
  }

  get loop(): boolean {
    return Boolean(this.#app.prefs.get('loop'));
  }

  get playhead(): number {
    const { engine, active } = this.#app;
    return engine.playing ? engine.position : (active?.cursor ?? 0);
  }

  get canReturn(): boolean {
    const { engine, active } = this.#app;
    return !engine.playing && this.pendingReturn !== null && active !== null;
  }

  /** Gives the engine the active document's graph. Call it when something enters or leaves the mix. */
  syncGraph(): void {
    const { active, documentKinds, engine } = this.#app;
    if (!active) {
      engine.setGraph({ rate: engine.rate, tracks: [], master: { gain: 1 } }, new Map());
      return;
    }
    const build = documentKinds.get(active.kind)?.graph ?? buildFileGraph;
    const { graph, sources } = build(this.#app, active);
    this.#graphRate = graph.rate;
    engine.setGraph(graph, sources);
  }

  /** Where a loop over the whole document ends: for sessions, on wish, at the end of the last bar. */
  loopEnd(document: AppDocument | null = this.#app.active): number {
    if (!document) return 0;
    const { prefs } = this.#app;
    if (document.kind !== 'session' || prefs.get('loopToLastClip') || document.length === 0) {
      return document.length;
    }
    const { state } = document as { state?: { tempo?: number; beatsPerBar?: number } };
    const tempo = state?.tempo || prefs.get('tempo');
    const beatsPerBar = state?.beatsPerBar || prefs.get('beatsPerBar');
    const beatSeconds = getBeatSeconds({ ...this.#app.timeOptions(), tempo });
    const bar = beatSeconds * beatsPerBar * document.sampleRate;
    return bar > 0 ? Math.ceil(document.length / bar - 1e-9) * bar : document.length;
  }

  loopRange(document: AppDocument | null = this.#app.active): FrameRange | null {
    if (!document) return null;
    const { start, end } = document.selection;
    return end > start ? { start, end } : { start: 0, end: Math.max(1, Math.round(this.loopEnd(document))) };
  }

  async play({ from, to, loop = this.loop }: PlayOptions = {}): Promise<void> {
    const { active, engine, prefs } = this.#app;
    if (!active) return;
    this.endScrub();
    const { start, end } = active.selection;
    const selected = end > start;
    this.#skips = to === undefined;
    const skip = this.#skipRange();
    let first = from ?? active.cursor;
    let last = to;
    const inSelection = selected && first >= start && first < end;
    if (inSelection && last === undefined && !skip && prefs.get('stopAtSelectionEnd')) last = end;
    if (first >= active.length && !selected) first = 0;
    const range = loop ? this.loopRange(active) : null;
    if (range && !selected) last = Math.max(last ?? 0, range.end);
    this.pendingReturn = null;
    this.playStart = first;
    try {
      await engine.play({ from: first, to: last ?? active.length, loop: range, skip });
    } catch (error) {
      this.playStart = null;
      this.#explain(error);
      return;
    }
    if (engine.playing) this.#app.emit('transport', 'playing');
  }

  stop(): void {
    const { engine } = this.#app;
    if (this.canReturn) {
      this.#returnTo(this.pendingReturn!);
      this.#app.emit('transport', 'stopped');
    } else if (engine.playing) {
      this.#stopped(engine.stop());
    }
  }

  togglePlay(): void | Promise<void> {
    return this.#app.engine.playing ? this.stop() : this.play();
  }

  /** Plays a snippet at the frame while the playhead is dragged, with the setting on. */
  async scrub(frame: number): Promise<void> {
    const { active, engine, prefs } = this.#app;
    if (!prefs.get('scrubAudio') || !active || (engine.playing && !this.scrubbing)) return;
    const now = performance.now();
    if (now - this.#lastScrub < scrubThrottleMs) return;
    this.#lastScrub = now;
    this.scrubbing = true;
    this.#skips = false;
    clearTimeout(this.#scrubTimer);
    this.#scrubTimer = setTimeout(() => {
      this.endScrub();
      if (engine.playing) engine.stop();
    }, scrubStopMs);
    const from = Math.round(frame);
    const to = from + Math.round(active.sampleRate * scrubSnippetSeconds);
    await engine.play({ from: Math.max(0, from), to, loop: null }).catch(() => undefined);
  }

  endScrub(): void {
    clearTimeout(this.#scrubTimer);
    this.scrubbing = false;
  }

  #stopped(frame: number): void {
    const { active, prefs } = this.#app;
    const start = this.playStart;
    this.playStart = null;
    this.pendingReturn = null;
    if (active) {
      const returns = prefs.get('returnToStart') && start !== null;
      const atOnce = returns && prefs.get('returnToStartOn') !== 'second';
      if (atOnce) this.#returnTo(start);
      else active.setCursor(frame);
      if (returns && !atOnce) this.pendingReturn = start;
    }
    this.#app.emit('transport', 'stopped');
  }

  #returnTo(frame: number): void {
    const { active, prefs } = this.#app;
    this.pendingReturn = null;
    if (!active) return;
    active.setCursor(frame);
    const { start, end } = active.view;
    if (!prefs.get('scrollAfterReturn') || (frame >= start && frame <= end)) return;
    const span = end - start;
    active.setView(frame - span / 10, frame + span * 0.9);
  }

  #followDocument(document: AppDocument, kind: string): void {
    if (document !== this.#app.active) return;
    const { engine } = this.#app;
    if (kind === 'edit' || kind === 'history' || kind === 'graph') {
      // The output keeps its rate while it plays: audio at another rate would sound too slow or too fast.
      if (engine.playing && document.sampleRate !== this.#graphRate) this.stop();
      this.syncGraph();
    }
    if (kind !== 'selection') return;
    const { start, end } = document.selection;
    if (engine.playing && engine.loop && end > start) engine.setLoop({ start, end });
    this.#followSkip();
  }

  #followSkip(): void {
    const { engine } = this.#app;
    if (engine.playing && this.#skips) engine.setSkip(this.#skipRange());
  }

  #skipRange(): FrameRange | null {
    const { active, prefs } = this.#app;
    if (!this.#skips || active?.kind !== 'audio' || !prefs.get('skipSelection')) return null;
    const { start, end } = active.selection;
    return end > start ? { start, end } : null;
  }

  #explain(error: unknown): void {
    const known = isUserError(error);
    if (!known) console.error(error);
    const message = known ? (error as Error).message : 'Playback is not available in this browser.';
    this.#app.notify(message, { error: true });
  }
}
