import { highestPeak } from '../../audio/peaks';
import type { AppDocument } from '../../core/documents/document';
import { activeSession } from '../../core/session';
import { oncePerFrame } from '../../core/ui/frames';
import { makeChainEntry } from '../../effects/chain-entry';
import { straightThrough } from '../../effects/channel-route';
import { isRealtime } from '../../effects/registry';
import type { ChannelRoute } from '../../engine/mix/chain';
import { heardTrackId } from '../rack/rack-store';
import { type EditedEffect, previewKey } from './edited-effect';

/** How many frames before the playhead the input level is taken from. */
const inputFrames = 2048;
/** What is left of a held output level after a display frame. */
const fall = 0.8;

interface LivePreviewEvents {
  /** Called whenever it starts, ends or takes other channels. */
  onChange(): void;
  /** Called at every display frame with linear peaks, and with zeros at the end. */
  onLevels(input: readonly number[], output: readonly number[]): void;
}

export interface LivePreviewOptions {
  /** Puts the effect before the file itself. Otherwise it stands in a rack that is heard already. */
  readonly inChain: boolean;
  readonly power: boolean;
  readonly route: ChannelRoute | null;
}

/**
 * Plays the document of an effect's dialog with the effect as it is set right now. The effects of a session are heard
 * with all of it: what plays there when the dialog opens plays on when it closes.
 */
export class LivePreview {
  playing = false;
  readonly #effect: EditedEffect;
  /** What plays: the file, or the session that has the effect in a rack. */
  readonly #document: AppDocument | null;
  readonly #inChain: boolean;
  readonly #events: LivePreviewEvents;
  #power: boolean;
  #route: ChannelRoute | null;
  /** Whether playback of a session began here. */
  #started = false;
  /** The highest levels since the last display frame. */
  #output: [number, number] = [0, 0];
  /** However often a control moves, one graph a display frame is enough. */
  readonly #updateSoon = oncePerFrame(() => {
    if (this.playing) this.#update();
  });

  constructor(
    effect: EditedEffect,
    { inChain, power, route }: LivePreviewOptions,
    events: LivePreviewEvents,
  ) {
    this.#effect = effect;
    this.#inChain = inChain && isRealtime(effect.def);
    this.#power = power;
    this.#route = route;
    this.#events = events;
    const { app, doc } = effect;
    this.#document = doc ?? (inChain ? null : activeSession(app));
    if (!doc) {
      if (this.#document) this.#followSession();
      return;
    }
    effect.subscribe(this.#updateSoon);
    effect.onClose(app.on('impulses', this.#updateSoon));
    effect.onClose(doc.on('change', ({ kind }) => kind === 'noisePrint' && this.#updateSoon()));
    effect.onClose(
      app.on('transport', (state) => {
        if (state === 'stopped' && this.playing) this.#end();
      }),
    );
    effect.onClose(
      app.engine.on('meters', ({ master, tracks }) => {
        const levels = tracks.get(heardTrackId(doc, 'file')) ?? master;
        this.#output = [Math.max(this.#output[0], levels[0]), Math.max(this.#output[1], levels[1])];
      }),
    );
    effect.onClose(() => {
      if (!this.playing) return;
      app.stop();
      this.#end();
    });
  }

  get available(): boolean {
    return this.#document !== null && isRealtime(this.#effect.def);
  }

  get power(): boolean {
    return this.#power;
  }

  set power(on: boolean) {
    this.#power = on;
    if (this.playing) this.#update();
  }

  get route(): ChannelRoute | null {
    return this.#route;
  }

  set route(route: ChannelRoute | null) {
    this.#route = route;
    if (this.playing) this.#update();
    this.#events.onChange();
  }

  /** Plays the selection, or from the cursor on; while it plays, it ends. */
  async toggle(): Promise<void> {
    const { app, doc } = this.#effect;
    const document = this.#document;
    if (!document) return;
    if (this.playing) {
      app.stop();
      return;
    }
    app.activate(document);
    if (doc) {
      this.playing = true;
      this.#output = [0, 0];
      this.#update();
      this.#events.onChange();
      this.#showLevels();
    }
    this.#started = true;
    const from = document.hasSelection ? document.selection.start : document.cursor;
    await app.play({ from, loop: app.prefs.get('fxPreviewLoop'), skips: false });
    // Where it could not start, as while a recording runs, nothing will stop either.
    if (this.playing && !app.transport.plays(document)) this.#end();
  }

  /** What plays goes on, and turns back at the end or does not. */
  toggleLoop(): void {
    const { app } = this.#effect;
    app.prefs.toggle('fxPreviewLoop');
    const loops = app.prefs.get('fxPreviewLoop');
    // A take is cut by the loop that it began with.
    if (this.playing && !app.transport.recorded)
      app.engine.setLoop(loops ? app.transport.loopRange(this.#document) : null);
  }

  #followSession(): void {
    const { app, onClose } = this.#effect;
    const follow = () => {
      this.playing = app.transport.plays(this.#document);
      this.#started &&= this.playing;
      this.#events.onChange();
    };
    this.playing = app.transport.plays(this.#document);
    onClose(app.on('transport', follow));
    onClose(() => {
      if (!this.playing) return;
      if (this.#started) app.stop();
      else app.transport.followLoopSetting();
    });
  }

  #end(): void {
    this.playing = false;
    this.#update();
    this.#events.onChange();
    this.#events.onLevels([0], [0]);
  }

  #update(): void {
    if (!this.#inChain) return;
    const { app, def, values, doc } = this.#effect;
    const channels = doc?.channelCount;
    const route = this.#route ?? straightThrough(doc?.channelMask ?? null);
    const options = { key: previewKey(def), enabled: this.#power, doc, route, channels };
    // Switched off, it runs on unheard, so that it is in step when it is switched on again.
    app.previewFx = this.playing ? [{ ...makeChainEntry(def, values, options), shadow: !this.#power }] : null;
    app.syncGraph();
  }

  readonly #showLevels = () => {
    if (!this.playing) return;
    const { app, doc } = this.#effect;
    const end = Math.max(1, Math.round(app.engine.position));
    const start = Math.max(0, end - inputFrames);
    // Where there is no sound, there is no peak either.
    const input = doc!.state.channels.slice(0, 2).map((channel) => highestPeak([channel], start, end) || 0);
    this.#events.onLevels(input, this.#output);
    this.#output = [this.#output[0] * fall, this.#output[1] * fall];
    requestAnimationFrame(this.#showLevels);
  };
}
