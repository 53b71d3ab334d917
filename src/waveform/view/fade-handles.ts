import { defaultFadeCurveValue } from '../../audio/edit-prefs';
import { fade } from '../../audio/processing';
import { readCssVar } from '../../core/ui/colors';
import type { CrispCanvas } from '../../core/ui/crisp-canvas';
import { type Drag, dragThreshold, onDrag } from '../../core/ui/drag';
import { buildElement } from '../../core/ui/element';
import { cosineCurve, fadeCurve } from '../../engine/mix/fade';
import type { WaveformView } from './waveform-view';

type Direction = 'in' | 'out';

/** A fade that is being dragged, before it is applied. */
interface FadeDraft {
  direction: Direction;
  frames: number;
  curve: number;
}

const curvePoints = 64;
const arrowKeyPixels = 10;

/** The handles at both ends of the file. Dragging them inward creates a fade, and moving up or down bends its curve. */
export class FadeHandles {
  readonly #handles: Record<Direction, HTMLElement>;
  readonly #view: WaveformView;
  #draft: FadeDraft | null = null;

  constructor(view: WaveformView) {
    this.#view = view;
    this.#handles = { in: this.#createHandle('in'), out: this.#createHandle('out') };
  }

  get elements(): HTMLElement[] {
    return Object.values(this.#handles);
  }

  /**
   * Positions the handles at the ends of the file if they are in view, or at the end of the fade that is being dragged.
   */
  place(): void {
    const { app, doc, width, fpp } = this.#view;
    const draftPixels = (direction: Direction) =>
      this.#draft?.direction === direction ? this.#draft.frames / fpp : 0;
    const start = this.#view.xOf(0);
    const end = this.#view.xOf(doc.length);
    const shown = app.prefs.get('clipFadeHandles') && doc.length > 0;
    this.#handles.in.hidden = !(shown && start >= -2 && start < width - 20);
    this.#handles.out.hidden = !(shown && end <= width + 2 && end > 20);
    this.#handles.in.style.left = `${Math.max(0, start) + 4 + draftPixels('in')}px`;
    this.#handles.out.style.left = `${Math.min(width, end) - 4 - draftPixels('out')}px`;
  }

  /** Draws the curve of the draft over each lane. */
  draw({ context }: CrispCanvas): void {
    if (!this.#draft) return;
    const { direction, frames, curve } = this.#draft;
    const start = direction === 'in' ? 0 : this.#view.doc.length - frames;
    context.strokeStyle = readCssVar('--envelope-vol');
    context.lineWidth = 1.5;
    for (const { top, bottom } of this.#view.distinctLanes()) {
      context.beginPath();
      for (let point = 0; point <= curvePoints; point++) {
        const progress = point / curvePoints;
        const gain = fadeCurve(direction === 'in' ? progress : 1 - progress, curve);
        context.lineTo(this.#view.xOf(start + progress * frames), bottom - gain * (bottom - top));
      }
      context.stroke();
    }
  }

  #createHandle(direction: Direction): HTMLElement {
    const title =
      direction === 'in'
        ? 'Fade In: drag right to set the length, up or down to bend the curve'
        : 'Fade Out: drag left to set the length, up or down to bend the curve';
    const handle = buildElement('div.fade-handle', {
      role: 'slider',
      tabindex: 0,
      title,
      'aria-label': direction === 'in' ? 'Fade In' : 'Fade Out',
      'aria-valuemin': 0,
      'aria-valuenow': 0,
      'aria-description': 'Left and right set the length, up and down bend the curve, Enter applies it.',
      dataset: { direction },
      onkeydown: (event: KeyboardEvent) => this.#handleKey(direction, event),
      onblur: () => this.#setDraft(null),
    });
    onDrag(handle, (event) => this.#startDrag(direction, event));
    return handle;
  }

  #handleKey(direction: Direction, event: KeyboardEvent): void {
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    const { app, doc, fpp } = this.#view;
    const { frames, curve } = this.#draft ?? { frames: 0, curve: defaultFadeCurveValue(app) };
    const rightStep = direction === 'in' ? arrowKeyPixels : -arrowKeyPixels;
    const inwardPixels = { ArrowRight: rightStep, ArrowLeft: -rightStep }[event.key];
    const upPixels = { ArrowUp: arrowKeyPixels, ArrowDown: -arrowKeyPixels }[event.key];
    if (inwardPixels) {
      const length = frames + Math.round(inwardPixels * fpp * (event.shiftKey ? 10 : 1));
      this.#setDraft({ direction, curve, frames: Math.min(doc.length, Math.max(0, length)) });
    } else if (upPixels) this.#setDraft({ direction, frames, curve: bendCurve(curve, upPixels) });
    else if (event.key === 'Enter') this.#finish();
    else if (event.key === 'Escape') this.#setDraft(null);
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  #startDrag(direction: Direction, press: PointerEvent): Drag {
    const { doc } = this.#view;
    const defaultCurve = defaultFadeCurveValue(this.#view.app);
    this.#setDraft({ direction, frames: 0, curve: defaultCurve });
    return {
      move: ({ clientX, clientY }) => {
        const inwardPixels = direction === 'in' ? clientX - press.clientX : press.clientX - clientX;
        // Jitter during a click must not create a fade: in a long file, few pixels span many seconds.
        if (!this.#draft?.frames && inwardPixels < dragThreshold(press)) return;
        const frames = Math.min(doc.length, Math.max(0, Math.round(inwardPixels * this.#view.fpp)));
        this.#setDraft({ direction, frames, curve: bendCurve(defaultCurve, press.clientY - clientY) });
      },
      end: () => this.#finish(),
      cancel: () => this.#setDraft(null),
    };
  }

  #finish(): void {
    const draft = this.#draft;
    this.#setDraft(null);
    if (draft && draft.frames >= 2) this.#apply(draft);
  }

  #setDraft(draft: FadeDraft | null): void {
    const { app, doc } = this.#view;
    const direction = draft?.direction ?? this.#draft?.direction;
    if (direction) {
      const frames = draft?.frames ?? 0;
      const handle = this.#handles[direction];
      handle.ariaValueMax = String(Math.round(doc.duration));
      handle.ariaValueNow = String(frames / doc.sampleRate);
      handle.ariaValueText = app.formatLength(frames, doc.sampleRate);
    }
    this.#draft = draft;
    this.#view.invalidate('overlay');
  }

  #apply({ direction, frames, curve }: FadeDraft): void {
    const { length } = this.#view.doc;
    const label = direction === 'in' ? 'Fade In' : 'Fade Out';
    const range: [number, number] = direction === 'in' ? [0, frames] : [length - frames, length];
    const command = direction === 'in' ? 'fx.fadeIn' : 'fx.fadeOut';
    const as = { type: 'command', command, args: { curve } } as const;
    // The handles fade all frequencies, even if only some are selected.
    this.#view.process(label, fade(direction, curve), range, { as, unfiltered: true });
  }
}

/** Returns the curve after a vertical movement in pixels. Movements below 4 pixels are ignored. */
function bendCurve(initial: number, upPixels: number): number {
  if (Math.abs(upPixels) < 4) return initial;
  return Math.min(1, Math.max(-1, (initial === cosineCurve ? 0 : initial) + upPixels / 100));
}
