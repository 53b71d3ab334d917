import { isCancellation } from '../../core/command';
import type { Prefs } from '../../core/prefs';
import { buildElement, debounce } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { createIcon } from '../../core/ui/icons';
import { writeWav } from '../../files/formats/wav-file';
import type { Generated } from './generate';

const refreshDelayMs = 150;

/** Plays what a dialog would make, and makes it anew while it plays and the settings change. */
export class PreviewPlayer {
  readonly el: HTMLElement;
  readonly #audio = new Audio();
  readonly #produce: (signal: AbortSignal) => Promise<Generated>;
  readonly #button: HTMLButtonElement;
  readonly #status = buildElement('span.preview-status', { role: 'status' });
  readonly #label: string;
  /** The request that is being made or played. */
  #request: AbortController | null = null;

  constructor(prefs: Prefs, produce: (signal: AbortSignal) => Promise<Generated>, label = 'Preview') {
    this.#produce = produce;
    this.#label = label;
    this.#button = buildIconButton('transport-play', label, {
      title: 'Play what will be generated',
      onclick: () => (this.playing ? this.stop() : this.play()),
    });
    const loop = buildIconButton('transport-loop', 'Loop preview', {
      title: 'Loop the preview',
      onclick: () => {
        prefs.toggle('genPreviewLoop');
        showLoop();
      },
    });
    const showLoop = () => {
      this.#audio.loop = prefs.get('genPreviewLoop');
      loop.setAttribute('aria-pressed', String(this.#audio.loop));
    };
    showLoop();
    this.#audio.addEventListener('ended', () => this.stop());
    this.el = buildElement('div.preview-bar', this.#button, loop, this.#status);
  }

  get playing(): boolean {
    return this.#request !== null;
  }

  async play(from = 0): Promise<void> {
    this.#request?.abort();
    const request = new AbortController();
    this.#request = request;
    this.#status.textContent = '';
    this.#showState();
    try {
      const { channels, rate } = await this.#produce(request.signal);
      if (this.#request !== request) return;
      if (!channels[0]?.length) return this.stop();
      this.#load(writeWav({ sampleRate: rate, channels: channels.slice(0, 2), bitDepth: 32 }));
      this.#audio.currentTime = Math.min(from, channels[0].length / rate);
    } catch (error) {
      if (this.#request === request) this.stop((error as Error).message || 'The preview could not be made.');
      return;
    }
    try {
      await this.#audio.play();
    } catch (error) {
      if (this.#request === request && !isCancellation(error)) {
        this.stop('Playback was blocked by the browser.');
      }
    }
  }

  stop(message = ''): void {
    this.#request?.abort();
    this.#request = null;
    this.#audio.pause();
    this.#status.textContent = message;
    this.#showState();
  }

  /** Call it when the settings have changed. */
  readonly refresh = debounce(() => {
    if (this.playing) void this.play(this.#audio.currentTime);
  }, refreshDelayMs);

  dispose(): void {
    this.stop();
    URL.revokeObjectURL(this.#audio.src);
    this.#audio.removeAttribute('src');
  }

  #load(file: Blob): void {
    URL.revokeObjectURL(this.#audio.src);
    this.#audio.src = URL.createObjectURL(file);
  }

  #showState(): void {
    const label = this.playing ? 'Stop preview' : this.#label;
    this.#button.replaceChildren(createIcon(this.playing ? 'transport-stop' : 'transport-play'));
    this.#button.setAttribute('aria-label', label);
  }
}
