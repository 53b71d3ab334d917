import { onDrag } from '../../core/ui/drag';
import { buildElement } from '../../core/ui/element';
import type { WaveformView } from '../view/waveform-view';
import {
  clampShare,
  defaultShare,
  getSpectralSettings,
  maxShare,
  minShare,
  setSpectralSettings,
} from './settings';

const step = 0.03;
const largeStep = 0.1;

/** The draggable divider between waveform and spectrogram. */
export class SpectralDivider {
  readonly el = buildElement('div.spec-divider', {
    role: 'separator',
    tabindex: 0,
    'aria-orientation': 'horizontal',
    'aria-label': 'Resize the spectral display',
    'aria-valuemin': 100 * minShare,
    'aria-valuemax': 100 * maxShare,
    title: 'Drag to resize the spectral display. Double-click to reset.',
  });
  readonly #view: WaveformView;
  /** The height during a drag, as a fraction of the view. Null: not dragged. */
  #draft: number | null = null;

  constructor(view: WaveformView) {
    this.#view = view;
    onDrag(this.el, () => {
      const store = () => {
        if (this.#draft !== null) this.#store(this.#draft);
      };
      const revert = () => {
        this.#draft = null;
        this.#view.layout();
      };
      return { move: (event) => this.#dragTo(event), end: store, cancel: store, revert };
    });
    this.el.addEventListener('dblclick', () => this.#store(defaultShare));
    this.el.addEventListener('keydown', (event) => {
      const share = this.#shareByKey(event);
      if (share === undefined) return;
      event.preventDefault();
      event.stopPropagation();
      this.#store(share);
    });
  }

  /** The height of the spectrogram as a fraction of the view. */
  get share(): number {
    return this.#draft ?? getSpectralSettings(this.#view.app.prefs).share;
  }

  place(top: number): void {
    this.el.style.top = `${top - 4}px`;
    this.el.setAttribute('aria-valuenow', String(Math.round(this.share * 100)));
  }

  #dragTo(event: PointerEvent): void {
    this.#draft = clampShare(1 - this.#view.pointIn(event).y / this.#view.height);
    this.#view.layout();
  }

  #shareByKey({ key, shiftKey }: KeyboardEvent): number | undefined {
    const distance = shiftKey ? largeStep : step;
    if (key === 'ArrowUp') return this.share + distance;
    if (key === 'ArrowDown') return this.share - distance;
    if (key === 'Home') return maxShare;
    if (key === 'End') return minShare;
    return undefined;
  }

  #store(share: number): void {
    this.#draft = null;
    setSpectralSettings(this.#view.app.prefs, { share: clampShare(share) });
  }
}
