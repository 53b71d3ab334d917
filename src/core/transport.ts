import type { App } from './app';
import { isUserError } from './command';
import type { AppDocument } from './documents/document';
import { scrollToFrame } from './documents/scroll-to-frame';
import { failureText } from './failure-text';
import type { FrameRange } from './frame-range';
import { HeardSound } from './heard-sound';
import { type PlaybackPlan, type PlaybackWish, type PlayedDocument, planPlayback } from './playback-plan';

const scrubThrottleMs = 45;
const scrubSnippetSeconds = 0.07;
const scrubStopMs = 160;

/** Plays the document in front, follows what changes on the way, and decides where the cursor lands when it stops. */
export class Transport {
  /** Where playback started or was last put by a seek: the frame to return to. */
  playStart: number | null = null;
  /** The frame to which the next press on Stop returns. */
  pendingReturn: number | null = null;
  scrubbing = false;
  /** What the engine has to play. */
  readonly sound: HeardSound;
  #lastScrub = Number.NEGATIVE_INFINITY;
  #scrubTimer: ReturnType<typeof setTimeout> | undefined;
  /** How what was played last goes on and ends. Null: it was a snippet under a dragged playhead. */
  plan: PlaybackPlan | null = null;
  /** What that was asked for. An end of its own moves with the audio. */
  #wish: PlaybackWish = {};
  readonly #app: App;

  constructor(app: App) {
    this.#app = app;
    this.sound = new HeardSound(app, () => this.document);
    app.engine.on('ended', (frame) => {
      if (!this.scrubbing) this.#stopped(frame);
    });
    app.engine.on('notice', (message) => app.notify(message));
    app.on('doc-change', (document, { kind }) => this.#followDocument(document, kind));
    app.on('prefs', () => this.#follow());
    app.on('take-end', () => this.sound.sync());
  }

  get loop(): boolean {
    return this.#app.prefs.get('loop');
  }

  get playhead(): number {
    const { active } = this.#app;
    return active ? this.playheadOf(active) : 0;
  }

  /** The session that a take is recorded to. It plays on, whatever comes to the front. */
  get recorded(): AppDocument | null {
    const { recorder, recording } = this.#app;
    return recording && recorder && !recorder.document ? recorder.owner : null;
  }

  /** What the engine plays: the document in front, unless a take comes in beside another one. */
  get document(): AppDocument | null {
    return this.recorded ?? this.#app.active;
  }

  get canReturn(): boolean {
    const { engine, active } = this.#app;
    return !engine.playing && this.pendingReturn !== null && active !== null;
  }

  /** Whether a recording goes into the active document. What that plays would be recorded with it. */
  get isRecordedInto(): boolean {
    const { active, recorder, recording } = this.#app;
    return Boolean(recording && active && recorder?.document === active);
  }

  /** A take comes in beside a document that is not in front: the one that is stays silent until the end. */
  get #playsBehind(): boolean {
    return this.recorded !== null && this.recorded !== this.#app.active;
  }

  /** Whether the document is what is heard. */
  plays(document: AppDocument | null): boolean {
    return this.#app.engine.playing && document !== null && document === this.document;
  }

  playheadOf(document: AppDocument): number {
    return this.plays(document) ? this.#app.engine.position : document.cursor;
  }

  /** Has what plays turn back or not, or go by Loop Playback again. */
  setLoop(loop?: boolean): void {
    this.#wish = { ...this.#wish, loop };
    this.#follow();
  }

  async play(wish: PlaybackWish = {}): Promise<void> {
    const { active, engine } = this.#app;
    if (!active) return;
    if (this.isRecordedInto || this.#playsBehind) {
      this.#app.notify('This file can be played when the recording has ended.');
      return;
    }
    this.endScrub();
    this.#wish = wish;
    this.plan = this.#planFor(active, wish);
    const { from, to, loop, skip } = this.plan;
    this.pendingReturn = null;
    this.playStart = from;
    this.sound.catchUp();
    try {
      await engine.play({ from, to, loop, skip });
    } catch (error) {
      this.playStart = null;
      this.#explain(error);
      return;
    }
    if (engine.playing) this.#app.emit('transport', 'playing');
  }

  stop(): void {
    if (this.#playsBehind) return;
    if (this.canReturn) {
      this.#returnTo(this.pendingReturn!);
      this.#app.emit('transport', 'stopped');
    } else if (this.#app.engine.playing) {
      this.end();
    }
  }

  /** Ends what plays, wherever it belongs. */
  end(): void {
    this.#stopped(this.#app.engine.stop());
  }

  togglePlay(): void | Promise<void> {
    return this.plays(this.#app.active) ? this.stop() : this.play();
  }

  /** Plays a snippet at the frame while the playhead is dragged, with the setting on. */
  async scrub(frame: number): Promise<void> {
    const { active, engine, prefs } = this.#app;
    if (!prefs.get('scrubAudio') || !active || (engine.playing && !this.scrubbing)) return;
    const now = performance.now();
    if (now - this.#lastScrub < scrubThrottleMs) return;
    this.#lastScrub = now;
    this.scrubbing = true;
    this.plan = null;
    clearTimeout(this.#scrubTimer);
    this.#scrubTimer = setTimeout(() => {
      this.endScrub();
      if (engine.playing) engine.stop();
    }, scrubStopMs);
    this.sound.catchUp();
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
    const { document } = this;
    const start = this.playStart;
    this.playStart = null;
    this.pendingReturn = null;
    if (document) {
      const returns = prefs.get('returnToStart') && start !== null;
      const atOnce = returns && prefs.get('returnToStartOn') !== 'second';
      if (atOnce) this.#returnTo(start);
      else this.#putCursor(document, frame);
      if (returns && !atOnce && document === active) this.pendingReturn = start;
    }
    this.#app.emit('transport', 'stopped');
  }

  #returnTo(frame: number): void {
    const { document } = this;
    this.pendingReturn = null;
    if (!document) return;
    if (this.#app.prefs.get('scrollAfterReturn')) this.#putCursor(document, frame);
    else document.setCursor(frame);
  }

  /** Puts the cursor on a frame, in sight. */
  #putCursor(document: AppDocument, frame: number): void {
    document.setCursor(frame);
    scrollToFrame(document, frame);
  }

  #followDocument(document: AppDocument, kind: string): void {
    if (document !== this.document) return;
    const { engine } = this.#app;
    if (kind === 'edit' || kind === 'history' || kind === 'graph') {
      // The output keeps its rate while it plays: audio at another rate would sound too slow or too fast.
      if (engine.playing && document.sampleRate !== this.sound.playback?.graph.rate) this.stop();
      this.sound.syncSoon((before) => this.#follow(before));
    }
    if (kind === 'automation') this.sound.syncNextFrame();
    if (kind === 'selection') this.#follow();
  }

  /**
   * Has playback go on as it is wanted by now. An edit tells what played before it: where it has moved the audio that
   * playback has come to, that goes along.
   */
  #follow(before = this.sound.playback): void {
    const { active, documentKinds, engine } = this.#app;
    const { plan } = this;
    const { isBehind, playback: after } = this.sound;
    // A take goes on beyond all that is there, and is cut by the loop that it began with.
    if (!engine.playing || !plan || this.recorded || !active || isBehind || !before || !after) return;
    const length = lengthToPlay(active);
    if (length === 0) {
      this.stop();
      return;
    }
    const place = (frame: number) =>
      documentKinds.get(active.kind)?.frameAfterEdit?.(frame, before, after) ?? frame;
    const { to } = this.#wish;
    if (typeof to === 'number') this.#wish = { ...this.#wish, to: Math.min(length, place(to - 1) + 1) };
    const frame = Math.round(engine.position);
    const moved = place(frame);
    const next = this.#planFor(active, { ...this.#wish, from: moved }, plan);
    this.plan = next;
    // Playback past its end stops at once: a later end comes before the move, an earlier one after it.
    if (next.to > plan.to) engine.setEnd(next.to);
    if (!isSameRange(next.loop, plan.loop)) engine.setLoop(next.loop);
    if (!isSameRange(next.skip, plan.skip)) engine.setSkip(next.skip);
    if (moved !== frame) engine.seek(moved + engine.outputLatencyFrames);
    if (next.to < plan.to) engine.setEnd(next.to);
  }

  #planFor(document: AppDocument, wish: PlaybackWish, current?: PlaybackPlan): PlaybackPlan {
    const { documentKinds, prefs } = this.#app;
    const { cursor, selection, kind } = document;
    const length = lengthToPlay(document);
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
    return planPlayback(played, settings, wish, current);
  }

  #explain(error: unknown): void {
    if (!isUserError(error)) console.error(error);
    this.#app.notify(failureText(error, 'Playback is not available in this browser.'), { error: true });
  }
}

function isSameRange(a: FrameRange | null, b: FrameRange | null): boolean {
  return a?.start === b?.start && a?.end === b?.end;
}

function lengthToPlay({ playedLength, length }: AppDocument): number {
  return playedLength ?? length;
}
