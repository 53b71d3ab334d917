import type { FrameRange } from '../engine/mix/play-path';
import type { App } from './app';
import { isUserError } from './command';
import type { AppDocument, PlaybackGraph } from './documents/document';
import { scrollToFrame } from './documents/scroll-to-frame';
import { failureText } from './failure-text';
import { HeardSound } from './heard-sound';

const scrubThrottleMs = 45;
const scrubSnippetSeconds = 0.07;
const scrubStopMs = 160;

export interface PlayOptions {
  from?: number;
  /** Where to end. */
  to?: number;
  /** Default: as Loop Playback says, also when that is switched on the way. */
  loop?: boolean;
  /** Whether Skip Selection counts. Default: unless playback has an end of its own. */
  skips?: boolean;
}

/** Whose end playback stops at, or a frame of its own, which moves with the audio. Null: one that stays. */
type PlaybackEnd = 'document' | 'selection' | number | null;

/** Decides what plays, whether it loops, and where the cursor lands when it stops. */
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
  #end: PlaybackEnd = null;
  /** The document's, when loop and end were last fitted to it. */
  #length = 0;
  /** Whether the playback that runs leaves out the selection, with the setting on. */
  #skips = false;
  readonly #app: App;

  constructor(app: App) {
    this.#app = app;
    this.sound = new HeardSound(app, () => this.document);
    app.engine.on('ended', (frame) => {
      if (!this.scrubbing) this.#stopped(frame);
    });
    app.engine.on('notice', (message) => app.notify(message));
    app.on('doc-change', (document, { kind }) => this.#followDocument(document, kind));
    app.on('prefs', (key) => {
      if (key === 'skipSelection') this.#followSkip();
    });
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

  /** Where a loop over the whole document ends. */
  loopEnd(document: AppDocument | null = this.#app.active): number {
    if (!document) return 0;
    const kind = this.#app.documentKinds.get(document.kind);
    return kind?.loopEnd?.(this.#app, document) ?? document.length;
  }

  loopRange(document: AppDocument | null = this.#app.active): FrameRange | null {
    if (!document) return null;
    const { start, end } = document.selection;
    if (end > start) return { start, end };
    return { start: 0, end: Math.max(1, Math.round(this.loopEnd(document) || lengthToPlay(document))) };
  }

  /** Where playback ends that never loops, such as a pre-roll and the ranges of a playlist. */
  get ownEnd(): number | null {
    return typeof this.#end === 'number' ? this.#end : null;
  }

  /** Has what plays loop, or not, as the setting says by now. */
  followLoopSetting(): void {
    const { engine } = this.#app;
    if (engine.playing && !this.recorded && this.ownEnd === null) {
      engine.setLoop(this.loop ? this.loopRange() : null);
    }
  }

  async play({ from, to, loop, skips = to === undefined }: PlayOptions = {}): Promise<void> {
    const { active, engine } = this.#app;
    if (!active) return;
    if (this.isRecordedInto || this.#playsBehind) {
      this.#app.notify('This file can be played when the recording has ended.');
      return;
    }
    this.endScrub();
    this.#skips = skips;
    const skip = this.#skipRange();
    this.#length = lengthToPlay(active);
    const first = firstFrame(active, from, to);
    this.#end = this.#chooseEnd(active, first, { to, loop });
    const range = (loop ?? this.loop) ? this.loopRange(active) : null;
    let last = this.#end === 'selection' ? active.selection.end : (to ?? this.#length);
    if (range && !active.hasSelection) last = Math.max(to ?? 0, range.end);
    this.pendingReturn = null;
    this.playStart = first;
    this.sound.catchUp();
    try {
      await engine.play({ from: first, to: last, loop: range, skip });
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
    this.#skips = false;
    this.#end = null;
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

  /** For playback from `first` on. */
  #chooseEnd(document: AppDocument, first: number, { to, loop }: PlayOptions): PlaybackEnd {
    if (to !== undefined && loop === false) return to;
    if (to !== undefined) return to === this.#length ? 'document' : null;
    const stopsInside = this.#app.prefs.get('stopAtSelectionEnd') && !this.#skipRange();
    return stopsInside && isSelected(document, first) ? 'selection' : 'document';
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
      this.sound.syncSoon((before) => this.#followEdit(before));
    }
    if (kind === 'automation') this.sound.syncNextFrame();
    if (kind !== 'selection' || this.recorded) return;
    const { start, end } = document.selection;
    if (engine.playing && engine.loop && end > start) engine.setLoop({ start, end });
    if (this.#end === 'selection') this.#followEnd();
    this.#followSkip();
  }

  /** Has playback go on with the audio that it has come to, when an edit before that has moved it. */
  #followEdit(before: PlaybackGraph | null): void {
    const { active, documentKinds, engine } = this.#app;
    const after = this.sound.playback;
    // A take goes on beyond all that is there, and is cut by the loop that it began with.
    if (!engine.playing || this.scrubbing || this.recorded || !active || !before || !after) return;
    const frame = Math.round(engine.position);
    const place = (frame: number) =>
      documentKinds.get(active.kind)?.frameAfterEdit?.(frame, before, after) ?? frame;
    const moved = place(frame);
    // Playback past its end stops at once: a later end comes before the move, an earlier one after it.
    const isLonger = lengthToPlay(active) > this.#length;
    if (isLonger) this.#followEnd(moved, place);
    if (moved !== frame) engine.seek(moved + engine.outputLatencyFrames);
    if (!isLonger) this.#followEnd(moved, place);
  }

  /** Fits loop and end anew to what they were taken from: the selection, or a document that has another length. */
  #followEnd(position = this.#app.engine.position, place = (frame: number) => frame): void {
    const { active, engine } = this.#app;
    if (!engine.playing || this.scrubbing || !active) return;
    const { selection } = active;
    const length = lengthToPlay(active);
    const resized = length !== this.#length;
    this.#length = length;
    if (length === 0) {
      this.stop();
      return;
    }
    if (resized && engine.loop) engine.setLoop(this.loopRange(active));
    const inSelection = position >= selection.start && position < selection.end;
    if (typeof this.#end === 'number') {
      const end = Math.min(length, place(this.#end - 1) + 1);
      if (end !== this.#end) engine.setEnd(end);
      this.#end = end;
    } else if (this.#end === 'selection' && inSelection) {
      engine.setEnd(selection.end);
    } else if (this.#end === 'selection' || (this.#end === 'document' && resized)) {
      this.#end = 'document';
      engine.setEnd(length);
    }
  }

  #followSkip(): void {
    const { engine } = this.#app;
    if (engine.playing && this.#skips) engine.setSkip(this.#skipRange());
  }

  #skipRange(): FrameRange | null {
    const { active, prefs } = this.#app;
    if (!this.#skips || !active || !prefs.get('skipSelection')) return null;
    const { start, end } = active.selection;
    return end > start ? { start, end } : null;
  }

  #explain(error: unknown): void {
    if (!isUserError(error)) console.error(error);
    this.#app.notify(failureText(error, 'Playback is not available in this browser.'), { error: true });
  }
}

/** Playback begins over where nothing more would be heard. */
function firstFrame(document: AppDocument, from = document.cursor, to = lengthToPlay(document)): number {
  return from >= to && !isSelected(document, from) ? 0 : from;
}

function isSelected({ selection }: AppDocument, frame: number): boolean {
  return frame >= selection.start && frame < selection.end;
}

function lengthToPlay({ playedLength, length }: AppDocument): number {
  return playedLength ?? length;
}
