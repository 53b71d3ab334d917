import type { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { slotsToGraphFx } from '../../effects/rack/rack-chain';
import type { ChainEntry } from '../../engine/mix/chain';
import type { SoundAssistantSettings } from '../../session/assistant/settings';
import { assistantRackSlots } from '../../session/assistant/steps';
import { fileAssistantSettings } from './target';

/** Plays the active file with its assistant settings. */
export class FilePreview {
  readonly #app: App;
  #chain: ChainEntry[] | null = null;

  constructor(app: App) {
    this.#app = app;
  }

  /** False after another preview has started or another document became active. */
  get on(): boolean {
    return this.#chain !== null && this.#app.previewFx === this.#chain;
  }

  start(doc: AudioDocument, settings: SoundAssistantSettings): void {
    const { channelCount: channels } = doc;
    const slots = assistantRackSlots(settings, { volume: true, channels });
    const options = { prefix: 'assistant', doc, channels };
    this.#play(slotsToGraphFx(slots, options));
  }

  stop(): void {
    if (this.on) this.#play(null);
  }

  /** Updates the preview after a change of the settings. */
  update(doc: AudioDocument): void {
    const settings = fileAssistantSettings(doc);
    if (!this.on) return;
    if (settings) this.start(doc, settings);
    else this.stop();
  }

  #play(chain: ChainEntry[] | null): void {
    this.#chain = this.#app.previewFx = chain;
    this.#app.transport.graphSync.syncNextFrame();
  }
}
