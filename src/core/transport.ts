import type { App } from './app';
import { isUserError } from './command';
import type { AppDocument } from './documents/document';
import { scrollToFrame } from './documents/scroll-to-frame';
import { failureText } from './failure-text';
import type { FrameRange } from './frame-range';
import { GraphSync } from './graph-sync';
import { type PlaybackPlan, type PlaybackRequest, type PlayedDocument, planPlayback } from './playback-plan';

const scrubThrottleMs = 45;
const scrubSnippetSeconds = 0.07;
const scrubStopMs = 160;

/** Plays the active document, adapts playback to edits and settings, and places the cursor when it stops. */
export class Transport {
  /** The frame where playback started, or the target of the last seek. Playback returns to it when it stops. */
  playStart: number | null = null;
  /** The frame to which the next press on Stop returns. */
  pendingReturn: number | null = null;
  scrubbing = false;
  /** Keeps the engine's graph up to date. */
  readonly graphSync: GraphSync;
  #lastScrub = Number.NEGATIVE_INFINITY;
  #scrubTimer: ReturnType<typeof setTimeout> | undefined;
  /** The plan of the latest playback. Null after scrubbing. */
  plan: PlaybackPlan | null = null;
  /** The request that `plan` was made for. Edits move its `to`, if that is a frame. */
  #request: PlaybackRequest = {};
  readonly #app: App;

  constructor(app: App) {
    this.#app = app;
    this.graphSync = new GraphSync(app, () => this.document);
    app.engine.on('ended', (frame) => {
      if (!this.scrubbing) this.#onStopped(frame);
    });
    app.engine.on('notice', (message) => app.notify(message));
    app.on('doc-change', (document, { kind }) => this.#onDocumentChange(document, kind));
    app.on('prefs', () => this.#updatePlayback());
    app.on('take-end', () => this.graphSync.sync());
  }

  get loop(): boolean {
    return this.#app.prefs.get('loop');
  }

  get playhead(): number {
    const { active } = this.#app;
    return active ? this.playheadOf(active) : 0;
  }

  /** The session that is being recorded to. It keeps playing when another document is activated. */
  get recordedSession(): AppDocument | null {
    const { recorder, recording } = this.#app;
    return recording && recorder && !recorder.document ? recorder.owner : null;
  }

  /** The document that the engine plays: the active one, unless another session is being recorded to. */
  get document(): AppDocument | null {
    return this.recordedSession ?? this.#app.active;
  }

  get canReturn(): boolean {
    const { engine, active } = this.#app;
    return !engine.playing && this.pendingReturn !== null && active !== null;
  }

  /** Whether the active document is being recorded into. If it played, that would be recorded, too. */
  get isRecordedInto(): boolean {
    const { active, recorder, recording } = this.#app;
    return Boolean(recording && active && recorder?.document === active);
  }

  /** Whether a session in the background is being recorded to. The active document can't play until that ends. */
  get #isRecordingInBackground(): boolean {
    return this.recordedSession !== null && this.recordedSession !== this.#app.active;
  }

  /** Whether this document is playing, apart from snippets while scrubbing. */
  plays(document: AppDocument | null): boolean {
    const isPlaying = this.#app.engine.playing && !this.scrubbing;
    return isPlaying && document !== null && document === this.document;
  }

  playheadOf(document: AppDocument): number {
    return this.plays(document) ? this.#app.engine.position : document.cursor;
  }

  /** Turns looping on or off for this playback only. Undefined: back to the Loop Playback setting. */
  overrideLoop(loop?: boolean): void {
    this.#request = { ...this.#request, loop };
    this.#updatePlayback();
  }

  async play(request: PlaybackRequest = {}): Promise<void> {
    const { active, engine } = this.#app;
    if (!active) return;
    if (this.isRecordedInto || this.#isRecordingInBackground) {
      this.#app.notify('This file can be played when the recording has ended.');
      return;
    }
    this.endScrub();
    this.#request = request;
    this.plan = this.#planFor(active, request);
    const { from, to, loop, skip } = this.plan;
    this.pendingReturn = null;
    this.playStart = from;
    this.graphSync.flush();
    try {
      await engine.play({ from, to, loop, skip });
    } catch (error) {
      this.playStart = null;
      this.#reportFailure(error);
      return;
    }
    if (engine.playing) this.#app.emit('transport', 'playing');
  }

  stop(): void {
    if (this.#isRecordingInBackground) return;
    if (this.canReturn) {
      this.#returnTo(this.pendingReturn!);
      this.#app.emit('transport', 'stopped');
    } else if (this.#app.engine.playing) {
      this.end();
    }
  }

  /** Stops playback, whichever document is playing. */
  end(): void {
    const frame = this.#app.engine.stop();
    // A snippet of scrubbing may have begun far from where the playhead was dropped.
    this.#onStopped(this.scrubbing ? this.playhead : frame);
  }

  togglePlay(): void | Promise<void> {
    return this.plays(this.#app.active) ? this.stop() : this.play();
  }

  /** Plays a snippet at the frame while the playhead is dragged, if that setting is on. */
  async scrub(frame: number): Promise<void> {
    const { active, engine, prefs } = this.#app;
    if (!prefs.get('scrubAudio') || !active || (engine.playing && !this.scrubbing)) return;
    const now = performance.now();
    // A snippet begins with the latency of the effects, in which it is silent.
    const latencyMs = (1000 * engine.mixLatencyFrames) / engine.rate;
    if (now - this.#lastScrub < scrubThrottleMs + latencyMs) return;
    this.#lastScrub = now;
    this.scrubbing = true;
    this.plan = null;
    clearTimeout(this.#scrubTimer);
    this.#scrubTimer = setTimeout(() => {
      this.endScrub();
      if (engine.playing) engine.stop();
    }, scrubStopMs + latencyMs);
    this.graphSync.flush();
    const from = Math.round(frame);
    const to = from + Math.round(active.sampleRate * scrubSnippetSeconds);
    await engine.play({ from: Math.max(0, from), to, withPreRoll: false }).catch(() => undefined);
  }

  endScrub(): void {
    clearTimeout(this.#scrubTimer);
    this.scrubbing = false;
  }

  #onStopped(frame: number): void {
    const { active, prefs } = this.#app;
    const { document } = this;
    const start = this.playStart;
    this.playStart = null;
    this.pendingReturn = null;
    if (document) {
      const returns = prefs.get('returnToStart') && start !== null;
      const atOnce = returns && prefs.get('returnToStartOn') !== 'second';
      if (atOnce) this.#returnTo(start);
      else this.#moveCursor(document, frame);
      if (returns && !atOnce && document === active) this.pendingReturn = start;
    }
    this.#app.emit('transport', 'stopped');
  }

  #returnTo(frame: number): void {
    const { document } = this;
    this.pendingReturn = null;
    if (!document) return;
    if (this.#app.prefs.get('scrollAfterReturn')) this.#moveCursor(document, frame);
    else document.setCursor(frame);
  }

  /** Moves the cursor to a frame and scrolls it into view. */
  #moveCursor(document: AppDocument, frame: number): void {
    document.setCursor(frame);
    scrollToFrame(document, frame);
  }

  #onDocumentChange(document: AppDocument, kind: string): void {
    if (document !== this.document) return;
    const { engine } = this.#app;
    if (kind === 'edit' || kind === 'history' || kind === 'graph') {
      // The output keeps its rate while it plays: audio at another rate would sound too slow or too fast.
      if (engine.playing && document.sampleRate !== this.graphSync.playback?.graph.rate) this.stop();
      this.graphSync.queueSync((before) => this.#updatePlayback(before));
    }
    if (kind === 'automation') this.graphSync.syncNextFrame();
    if (kind === 'selection') this.#updatePlayback();
  }

  /**
   * Adapts playback to the current settings, selection and length. After an edit, `before` is what played until then:
   * if the edit has moved the audio under the playhead, the playhead moves with it.
   */
  #updatePlayback(before = this.graphSync.playback): void {
    const { active, documentKinds, engine } = this.#app;
    const { plan } = this;
    const { hasPendingEdit, playback: after } = this.graphSync;
    // A recording continues past the end of the session, and its takes are split by the loop that it began with.
    if (!engine.playing || !plan || this.recordedSession || !active || hasPendingEdit || !before || !after)
      return;
    const length = playableLength(active);
    if (length === 0) {
      this.stop();
      return;
    }
    const place = (frame: number) =>
      documentKinds.get(active.kind)?.frameAfterEdit?.(frame, before, after) ?? frame;
    const { to } = this.#request;
    if (typeof to === 'number') this.#request = { ...this.#request, to: Math.min(length, place(to - 1) + 1) };
    const frame = Math.round(engine.position);
    const moved = place(frame);
    const next = this.#planFor(active, { ...this.#request, from: moved }, plan);
    this.plan = next;
    // The engine stops as soon as it is past its end. So a later end is set before the seek, and an earlier one after
    // it.
    if (next.to > plan.to) engine.setEnd(next.to);
    if (!isSameRange(next.loop, plan.loop)) engine.setLoop(next.loop);
    if (!isSameRange(next.skip, plan.skip)) engine.setSkip(next.skip);
    if (moved !== frame) engine.seek(moved + engine.outputLatencyFrames);
    if (next.to < plan.to) engine.setEnd(next.to);
  }

  #planFor(document: AppDocument, request: PlaybackRequest, current?: PlaybackPlan): PlaybackPlan {
    const { documentKinds, prefs } = this.#app;
    const { cursor, selection, kind } = document;
    const length = playableLength(document);
    const played: PlayedDocument = {
      cursor,
      selection: { start: selection.start, end: selection.end },
      length,
      loopEnd: documentKinds.get(kind)?.loopEnd?.(this.#app, document) || length,
    };
    const settings = {
      loop: this.loop,
      skipSelection: prefs.get('skipSelection'),
      stopAtSelectionEnd: prefs.get('stopAtSelectionEnd'),
    };
    return planPlayback(played, settings, request, current);
  }

  #reportFailure(error: unknown): void {
    if (!isUserError(error)) console.error(error);
    this.#app.notify(failureText(error, 'Playback is not available in this browser.'), { error: true });
  }
}

function isSameRange(a: FrameRange | null, b: FrameRange | null): boolean {
  return a?.start === b?.start && a?.end === b?.end;
}

function playableLength({ playedLength, length }: AppDocument): number {
  return playedLength ?? length;
}
