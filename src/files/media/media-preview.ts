import type { App } from '../../core/app';
import { isCancellation } from '../../core/command';
import { failureText } from '../../core/failure-text';
import { sendToOutputDevice, unlockPlayer } from '../../core/output-device';
import { buildElement } from '../../core/ui/element';
import { buildCheckBox } from '../../core/ui/form';
import { buildIconButton } from '../../core/ui/icon-button';
import { createIcon } from '../../core/ui/icons';
import { writeWav } from '../formats/wav-file';
import { getCloudReadUrl, readCloudFile } from '../sdk';
import { readLocalFile } from './local-folders';
import type { MediaFolders } from './media-folders';
import { formatMediaTime, isLocalItem, type MediaItem } from './media-items';

/** The maximum size of files that are decoded first because the browser can't play them directly. */
const maxDecodedBytes = 300 * 1024 ** 2;
const sliderSteps = 1000;

/** Plays files without opening them. */
export class MediaPreview {
  /** Transport buttons, position slider and file name. */
  readonly el: HTMLElement;
  readonly #app: App;
  readonly #folders: MediaFolders;
  readonly #audio = new Audio();
  #item: MediaItem | null = null;
  readonly #play: HTMLButtonElement;
  readonly #slider = buildElement('input', {
    type: 'range',
    min: 0,
    max: sliderSteps,
    value: 0,
    disabled: true,
    'aria-label': 'Preview position',
  });
  /** Changes constantly, so screen readers must not announce it. */
  readonly #time = buildElement('output', { 'aria-live': 'off', translate: 'no' }, '0:00.000');
  readonly #name = buildElement('span.preview-name', { translate: 'no' });

  constructor(app: App, folders: MediaFolders, selected: () => MediaItem | null) {
    this.#app = app;
    this.#folders = folders;
    const { prefs } = app;
    this.#play = buildIconButton('transport-play', 'Play Preview', {
      onclick: () => {
        const item = (this.#audio.paused && selected()) || this.#item;
        if (item) this.toggle(item);
      },
    });
    const stop = buildIconButton('transport-stop', 'Stop Preview', { onclick: () => this.stop() });
    const loop = buildIconButton('transport-loop', 'Loop Preview', {
      'aria-pressed': 'false',
      onclick: () => {
        this.#audio.loop = !this.#audio.loop;
        loop.setAttribute('aria-pressed', String(this.#audio.loop));
      },
    });
    const autoPlay = buildCheckBox('Auto-play', prefs.get('mediaAutoPlay'));
    autoPlay.box.addEventListener('change', () => prefs.set('mediaAutoPlay', autoPlay.box.checked));
    app.on('prefs', (key) => {
      if (key === 'mediaAutoPlay') autoPlay.box.checked = prefs.get(key);
    });
    this.#slider.addEventListener('input', () => {
      this.#audio.currentTime = (this.#slider.valueAsNumber / sliderSteps) * this.#audio.duration;
    });
    for (const event of ['play', 'pause', 'ended', 'timeupdate', 'durationchange']) {
      this.#audio.addEventListener(event, () => this.#show());
    }
    this.el = buildElement(
      'div.media-preview',
      buildElement('div.field', this.#play, stop, loop, this.#slider, this.#time),
      buildElement('div.field', autoPlay.el, this.#name),
    );
  }

  /** Plays, pauses or resumes a file. */
  toggle(item: MediaItem): void {
    if (item.path !== this.#item?.path) void this.play(item);
    else if (this.#audio.paused) void this.#audio.play().catch(() => undefined);
    else this.#audio.pause();
  }

  async play(item: MediaItem): Promise<void> {
    this.stop();
    this.#item = item;
    this.#name.textContent = item.name;
    unlockPlayer(this.#audio);
    try {
      await sendToOutputDevice(this.#audio, this.#app.prefs);
      const source = isLocalItem(item)
        ? URL.createObjectURL(await readLocalFile(this.#folders.roots, item.path))
        : await getCloudReadUrl(item.path);
      if (this.#item === item) await this.#start(source);
      // Otherwise, another file was selected meanwhile.
      else URL.revokeObjectURL(source);
    } catch (error) {
      if (this.#item === item && !isCancellation(error)) await this.#playDecoded(item);
    }
  }

  pause(): void {
    this.#audio.pause();
  }

  stop(): void {
    this.#item = null;
    this.#audio.pause();
    this.#release();
    this.#name.textContent = '';
    this.#show();
  }

  async #playDecoded(item: MediaItem): Promise<void> {
    const { name, path, size = 0 } = item;
    if (size > maxDecodedBytes) {
      this.#app.notify(`"${name}" cannot be previewed in this browser. Open it instead.`);
      return;
    }
    this.#name.textContent = `${name} (decoding...)`;
    try {
      const file = isLocalItem(item)
        ? await readLocalFile(this.#folders.roots, path)
        : await readCloudFile(path);
      const { decodeAudioFile } = await import('../decode-file');
      const { channels, sampleRate } = await decodeAudioFile(await file.arrayBuffer(), name);
      if (this.#item !== item) return;
      this.#name.textContent = name;
      const wav = writeWav({ sampleRate, channels: channels.slice(0, 2), bitDepth: 16, dither: false });
      await this.#start(URL.createObjectURL(wav));
    } catch (error) {
      if (this.#item !== item || isCancellation(error)) return;
      this.stop();
      this.#app.notify(failureText(error, `"${name}" could not be previewed.`), { error: true });
    }
  }

  #start(source: string): Promise<void> {
    this.#release();
    this.#audio.src = source;
    return this.#audio.play();
  }

  #release(): void {
    if (this.#audio.src.startsWith('blob:')) URL.revokeObjectURL(this.#audio.src);
    this.#audio.removeAttribute('src');
  }

  #show(): void {
    const { paused, currentTime, duration } = this.#audio;
    const hasDuration = this.#item !== null && Number.isFinite(duration) && duration > 0;
    const label = paused ? 'Play Preview' : 'Pause Preview';
    if (this.#play.ariaLabel !== label) {
      this.#play.replaceChildren(createIcon(paused ? 'transport-play' : 'transport-pause'));
      this.#play.ariaLabel = this.#play.title = label;
    }
    this.#slider.disabled = !hasDuration;
    this.#slider.valueAsNumber = hasDuration ? (currentTime / duration) * sliderSteps : 0;
    const time = formatMediaTime(this.#item ? currentTime : 0);
    this.#time.textContent = this.#slider.ariaValueText = time;
  }
}
