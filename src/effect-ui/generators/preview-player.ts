/*
 * Plays generated sound through an audio element, with buttons for play or stop and for looping.
 * Each call of `play` aborts the request before it and creates an abort controller, which also
 * serves as the token of the current request. After a wait, a call compares its own token with the
 * current one and leaves the player alone if it was replaced or stopped. The token stays set
 * during playback, so it also decides whether the player counts as playing. Owners must call
 * `dispose` at the end to release the last sound.
 */
import type { App } from '../../core/app';
import { isCancellation } from '../../core/command';
import { failureText } from '../../core/failure-text';
import { sendToOutputDevice, unlockPlayer } from '../../core/output-device';
import { debounce } from '../../core/ui/debounce';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { createIcon } from '../../core/ui/icons';
import type { Generated } from './generate';

const refreshDelayMs = 150;

/** Plays a preview of generated sound, and generates it again when the settings change during playback. */
export class PreviewPlayer {
  readonly el: HTMLElement;
  readonly #app: App;
  readonly #audio = new Audio();
  readonly #produce: (signal: AbortSignal) => Promise<Generated>;
  readonly #button: HTMLButtonElement;
  readonly #status = buildElement('span.preview-status', { role: 'status' });
  readonly #label: string;
  readonly #waitingText: string;
  /** The current request, during generation and playback. */
  #request: AbortController | null = null;

  constructor(
    app: App,
    produce: (signal: AbortSignal) => Promise<Generated>,
    label = 'Preview',
    /** The status while the sound is generated. Empty if that is fast. */
    waitingText = '',
  ) {
    this.#waitingText = waitingText;
    const { prefs } = app;
    this.#app = app;
    this.#produce = produce;
    this.#label = label;
    this.#button = buildIconButton('transport-play', label, {
      title: 'Play what will be generated',
      onclick: () => this.toggle(),
    });
    const loop = buildIconButton('transport-loop', 'Loop preview', {
      title: 'Loop the preview',
      onclick: () => {
        prefs.toggle('genPreviewLoop');
        showLoop();
      },
    });
    const showLoop = () => {
      // The preference is the source for both the element and the button. Setting it on the
      // element also affects a sound that is already playing.
      this.#audio.loop = prefs.get('genPreviewLoop');
      loop.setAttribute('aria-pressed', String(this.#audio.loop));
    };
    showLoop();
    // A looping element fires no "ended" event, so a looped preview runs until it is stopped.
    this.#audio.addEventListener('ended', () => this.stop());
    this.el = buildElement('div.preview-bar', this.#button, loop, this.#status);
  }

  get playing(): boolean {
    return this.#request !== null;
  }

  toggle(): void {
    if (this.playing) {
      this.stop();
      return;
    }
    // This runs directly in the click. The actual start follows after the generation, when the
    // browser may no longer link it to the click.
    unlockPlayer(this.#audio);
    void this.play();
  }

  async play(from = 0): Promise<void> {
    this.#request?.abort();
    const request = new AbortController();
    this.#request = request;
    this.#status.textContent = this.#waitingText;
    this.#showState();
    try {
      const { channels, rate } = await this.#produce(request.signal);
      await sendToOutputDevice(this.#audio, this.#app.prefs);
      // One check after both waits is enough, since nothing visible has changed since the request
      // began.
      if (this.#request !== request) return;
      this.#status.textContent = '';
      if (!channels[0]?.length) return this.stop();
      this.#load(this.#app.files!.encodeWav(channels.slice(0, 2), rate));
      // The new sound may be shorter than the old position: from 4 s in a sound of 2 s gives 2 s.
      this.#audio.currentTime = Math.min(from, channels[0].length / rate);
    } catch (error) {
      // An aborted request also ends up here, but it is no longer the current one and so shows no
      // message.
      if (this.#request === request) this.stop(failureText(error, 'The preview could not be made.'));
      return;
    }
    try {
      await this.#audio.play();
    } catch (error) {
      // Pausing or loading a new source rejects a pending `play` with a cancellation, which is no
      // failure.
      if (this.#request === request && !isCancellation(error)) {
        this.stop('Playback was blocked by the browser.');
      }
    }
  }

  stop(message = ''): void {
    this.#request?.abort();
    // Must be cleared before `#showState`, which derives the icon and label from it.
    this.#request = null;
    this.#audio.pause();
    // `refresh` continues from the current time, which must be 0 if the settings change before the next sound is ready.
    this.#audio.currentTime = 0;
    this.#status.textContent = message;
    this.#showState();
  }

  /** Must be called when the settings have changed. */
  readonly refresh = debounce(() => {
    // Checked when the delay is over, so a refresh still pending after a stop does nothing.
    if (this.playing) void this.play(this.#audio.currentTime);
  }, refreshDelayMs);

  dispose(): void {
    this.stop();
    URL.revokeObjectURL(this.#audio.src);
    this.#audio.removeAttribute('src');
  }

  #load(file: Blob): void {
    // An object URL keeps its blob in memory until it is revoked, so the old one is released
    // before it is replaced.
    URL.revokeObjectURL(this.#audio.src);
    this.#audio.src = URL.createObjectURL(file);
  }

  #showState(): void {
    const label = this.playing ? 'Stop preview' : this.#label;
    this.#button.replaceChildren(createIcon(this.playing ? 'transport-stop' : 'transport-play'));
    this.#button.setAttribute('aria-label', label);
  }
}
