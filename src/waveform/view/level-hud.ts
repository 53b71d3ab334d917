import { editSmoothFrames } from '../../audio/edit-prefs';
import { amplify } from '../../audio/processing';
import { dbToGain, formatDb } from '../../core/decibels';
import { setPressed } from '../../core/shell/command-buttons';
import { type Drag, dragThreshold, onDrag } from '../../core/ui/drag';
import { buildElement } from '../../core/ui/element';
import { createIcon } from '../../core/ui/icons';
import './level-hud.css';
import type { WaveformView } from './waveform-view';

const minGainDb = -60;
const maxGainDb = 30;
const pixelsPerDb = 4;
/** The kind of the Amplify effect in the DSP module. */
const amplifyKind = 1;

interface Point {
  x: number;
  y: number;
}

interface Size {
  width: number;
  height: number;
}

/**
 * The HUD over the lanes. Its knob changes the gain of the selection, or of the whole file: previewed in playback and
 * in the waveform while it turns, applied on release.
 */
export class LevelHud {
  readonly #knob = buildElement(
    'div.hud-knob',
    {
      role: 'slider',
      tabindex: 0,
      title: 'Adjust Amplitude: drag the knob, release to apply',
      'aria-label': 'Adjust amplitude',
      'aria-valuemin': minGainDb,
      'aria-valuemax': maxGainDb,
      'aria-valuenow': 0,
      'aria-valuetext': formatDb(0),
    },
    createIcon('hud-knob', 18),
  );
  readonly #value = buildElement('span.hud-value', '+0');
  readonly #grip = buildElement(
    'div.hud-grip',
    { title: 'Drag to move the HUD. Double-click to put it back.' },
    createIcon('grip-vertical', 14),
  );
  readonly #pin = buildElement(
    'button.icon-button.hud-pin',
    {
      type: 'button',
      title: 'Keep the HUD visible when the pointer leaves the editor',
      'aria-label': 'Pin HUD',
      onclick: () => this.#view.app.prefs.toggle('hudPinned'),
    },
    createIcon('pin', 14),
  );
  readonly el = buildElement(
    'div.level-hud',
    {
      oncontextmenu: (event: Event) => {
        event.preventDefault();
        event.stopPropagation();
      },
    },
    this.#grip,
    createIcon('hud-level', 16),
    this.#knob,
    this.#value,
    buildElement('span.unit', 'dB'),
    buildElement('span.separator'),
    this.#pin,
  );
  readonly #view: WaveformView;
  #gainDb = 0;
  /** The linear gain that the waveform is drawn with, to preview the level. */
  #previewGain = 1;
  /** The position that the user has dragged the HUD to. Null: the default position. */
  #position: Point | null = null;

  constructor(view: WaveformView) {
    this.#view = view;
    onDrag(this.#knob, (event) => this.#startKnobDrag(event));
    onDrag(this.#grip, (event) => this.#startHudDrag(event));
    this.#grip.addEventListener('dblclick', () => this.#moveTo(null));
    this.#knob.addEventListener('keydown', (event) => this.#onKeyDown(event));
    // Without focus, nothing would show that playback differs from the file.
    this.#knob.addEventListener('blur', () => this.reset());
    this.updatePin();
  }

  get previewGain(): number {
    return this.#previewGain;
  }

  /** Shows or hides the HUD, depending on the settings and the selection. */
  update(): void {
    const { app, doc } = this.#view;
    const isShown = app.prefs.get('hud') && (!app.prefs.get('hudSelectionOnly') || doc.hasSelection);
    this.el.hidden = !isShown || doc.length === 0;
  }

  /** Cancels the preview, which only applies while the file is the active document. */
  reset(): void {
    this.#setGainDb(0);
  }

  updatePin(): void {
    const pinned = this.#view.app.prefs.get('hudPinned');
    setPressed(this.#pin, pinned);
    this.el.classList.toggle('pinned', pinned);
  }

  /** Keeps the HUD inside the lanes after a change of their size. */
  clampPosition(): void {
    if (this.#position) this.#moveTo(this.#position);
  }

  #setGainDb(db: number): void {
    const { app, doc } = this.#view;
    const requested = app.active === doc ? db : 0;
    const gain = Math.min(maxGainDb, Math.max(minGainDb, Math.round(requested * 10) / 10));
    if (gain === this.#gainDb) return;
    this.#gainDb = gain;
    this.#value.textContent = formatDb(gain).replace(' dB', '');
    this.#knob.ariaValueNow = String(gain);
    this.#knob.ariaValueText = formatDb(gain);
    this.#knob.style.setProperty('--turn', String(gain / maxGainDb));
    app.previewFx =
      gain === 0 ? null : [{ key: 'hud', kind: amplifyKind, params: [gain, gain, 1], enabled: true, mix: 1 }];
    app.syncGraph();
    this.#setPreviewGain(gain);
  }

  #setPreviewGain(db: number): void {
    this.#previewGain = dbToGain(db);
    this.#view.invalidate('wave');
  }

  async #apply(): Promise<void> {
    const db = this.#gainDb;
    this.#setGainDb(0);
    if (db === 0) return;
    const { app, doc } = this.#view;
    const smooth = editSmoothFrames(app, doc.sampleRate);
    // Prevents flicker: the waveform keeps the previewed level until the samples have changed.
    this.#setPreviewGain(db);
    const as = { type: 'effect', effect: 'amplify', values: { left: db, right: db } } as const;
    await this.#view.process('Amplify', amplify(dbToGain(db)), doc.editRange(), { as, smooth });
    this.#setPreviewGain(this.#gainDb);
  }

  #startKnobDrag(press: PointerEvent): Drag {
    let started = false;
    return {
      move: ({ clientX, clientY }) => {
        const right = clientX - press.clientX;
        const up = press.clientY - clientY;
        started ||= Math.max(Math.abs(right), Math.abs(up)) >= dragThreshold(press);
        if (started) this.#setGainDb((right + up) / pixelsPerDb);
      },
      end: () => started && void this.#apply(),
      cancel: () => this.#setGainDb(0),
    };
  }

  #onKeyDown(event: KeyboardEvent): void {
    const step = event.shiftKey ? 3 : 0.5;
    switch (event.key) {
      case 'ArrowUp':
      case 'ArrowRight':
        this.#setGainDb(this.#gainDb + step);
        break;
      case 'ArrowDown':
      case 'ArrowLeft':
        this.#setGainDb(this.#gainDb - step);
        break;
      case 'Enter':
        void this.#apply();
        break;
      case 'Escape':
        this.#setGainDb(0);
        break;
      default:
        return;
    }
    event.preventDefault();
    event.stopPropagation();
  }

  #startHudDrag(press: PointerEvent): Drag {
    const lanes = this.#view.surface.getBoundingClientRect();
    const hud = this.el.getBoundingClientRect();
    const offsetX = press.clientX - hud.left + lanes.left;
    const offsetY = press.clientY - hud.top + lanes.top;
    return { move: ({ clientX, clientY }) => this.#moveTo({ x: clientX - offsetX, y: clientY - offsetY }) };
  }

  #moveTo(position: Point | null): void {
    this.#position = position && clampHudPosition(position, sizeOf(this.el), sizeOf(this.#view.surface));
    this.el.classList.toggle('moved', this.#position !== null);
    this.el.style.left = this.#position ? `${this.#position.x}px` : '';
    this.el.style.top = this.#position ? `${this.#position.y}px` : '';
  }
}

/** The nearest position where the whole HUD lies on the surface. */
function clampHudPosition({ x, y }: Point, hud: Size, surface: Size): Point {
  const clamp = (position: number, max: number) =>
    Math.round(Math.min(Math.max(0, max), Math.max(0, position)));
  return { x: clamp(x, surface.width - hud.width), y: clamp(y, surface.height - hud.height) };
}

function sizeOf({ offsetWidth, offsetHeight }: HTMLElement): Size {
  return { width: offsetWidth, height: offsetHeight };
}
