import type { AppDocument } from '../../core/documents/document';
import { activeSession } from '../../core/session';
import { oncePerFrame } from '../../core/ui/animation-frames';
import { makeChainEntry } from '../../effects/chain-entry';
import { identityRouteFor } from '../../effects/channel-route';
import { isRealtime } from '../../effects/registry';
import type { ChannelRoute } from '../../engine/mix/chain';
import { type EditedEffect, previewKey } from './edited-effect';

export interface LivePreviewOptions {
  /** Whether to add the effect to the file's processing chain. Otherwise it is in a rack that is already playing. */
  readonly inChain: boolean;
  readonly power: boolean;
  readonly route: ChannelRoute | null;
}

/**
 * Plays the document of an effect dialog with the current settings. In a session, the effect plays together with
 * everything else, and playback that was running before continues when the dialog closes.
 */
export class LivePreview {
  playing = false;
  readonly #effect: EditedEffect;
  /** The played document: the file, or the session whose rack contains the effect. */
  readonly #document: AppDocument | null;
  readonly #updatesChain: boolean;
  readonly #onChange: () => void;
  #power: boolean;
  #route: ChannelRoute | null;
  /** Whether the dialog has started the playback of the session. */
  #startedPlayback = false;
  /** Updates the graph once per animation frame at most. */
  readonly #updateSoon = oncePerFrame(() => {
    if (this.playing) this.#update();
  });

  /** `onChange` is called when playback starts or ends, or the routing changes. */
  constructor(effect: EditedEffect, { inChain, power, route }: LivePreviewOptions, onChange: () => void) {
    this.#effect = effect;
    this.#updatesChain = inChain && isRealtime(effect.def);
    this.#power = power;
    this.#route = route;
    this.#onChange = onChange;
    const { app, doc } = effect;
    this.#document = doc ?? (inChain ? null : activeSession(app));
    if (!doc) {
      if (this.#document) this.#watchSession();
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
    this.#onChange();
  }

  /** Plays the selection, or from the cursor on. During playback: stops. */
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
      this.#update();
      this.#onChange();
    }
    this.#startedPlayback = true;
    const from = document.hasSelection ? document.selection.start : document.cursor;
    await app.play({ from, loop: app.prefs.get('fxPreviewLoop'), skips: false });
    // If playback could not start, such as during a recording, there is no "stopped" event either.
    if (this.playing && !app.transport.plays(document)) this.#end();
  }

  /** Switches looping without interrupting playback. */
  toggleLoop(): void {
    const { app } = this.#effect;
    app.prefs.toggle('fxPreviewLoop');
    if (this.playing) app.transport.overrideLoop(app.prefs.get('fxPreviewLoop'));
  }

  #watchSession(): void {
    const { app, onClose } = this.#effect;
    const update = () => {
      this.playing = app.transport.plays(this.#document);
      this.#startedPlayback &&= this.playing;
      this.#onChange();
    };
    this.playing = app.transport.plays(this.#document);
    onClose(app.on('transport', update));
    onClose(() => {
      if (!this.playing) return;
      if (this.#startedPlayback) app.stop();
      else app.transport.overrideLoop();
    });
  }

  #end(): void {
    this.playing = false;
    this.#update();
    this.#onChange();
  }

  #update(): void {
    if (!this.#updatesChain) return;
    const { app, def, values, doc } = this.#effect;
    const channels = doc?.channelCount;
    const route = this.#route ?? identityRouteFor(doc?.channelMask ?? null);
    const options = { key: previewKey(def), enabled: this.#power, doc, route, channels };
    // While bypassed it still processes in the background, so that its state is up to date when it is switched on.
    app.previewFx = this.playing ? [{ ...makeChainEntry(def, values, options), shadow: !this.#power }] : null;
    app.syncGraph();
  }
}
