import type { DocumentView } from '../core/documents/document';
import type { Drag } from '../core/ui/drag';
import { type FingerPair, fingerPair, pinchView } from './pinch';
import type { TimelineView } from './timeline-view';

const clickMs = 400;
const clickPixels = 6;
/** How much of the view passes at each move of a pointer that is outside the surface. */
const scrollShare = 0.02;

/** A drag on the lanes. */
export interface SurfaceDrag extends Drag {
  /** False while it may still become a click, and a finger that rests asks for the menu. */
  readonly started?: boolean;
}

/** What there is to know of a surface over time. */
type PointerSurface = Pick<
  TimelineView,
  'app' | 'doc' | 'surface' | 'width' | 'pointIn' | 'frameAt' | 'extendSelectionTo'
>;

/** What an editor makes of the pointer on its lanes. */
export interface SurfaceActions {
  /** The main button or one finger is pressed. Nothing begins where the press has done all it does. */
  press(event: PointerEvent): SurfaceDrag | undefined;
  /** The pointer moves while nothing is pressed. */
  hover(event: PointerEvent): void;
  leave(): void;
  openMenu(event: MouseEvent): void;
  /** A second finger has come down: they zoom, and what the first one did by its press was not meant. */
  pinch?(): void;
  /** Two fingers have gone so many pixels up. */
  scrollRows?(pixels: number): void;
}

/**
 * Tells drags, clicks, pinches and calls for the menu apart, for mouse, pen and fingers. What lies on the lanes, such
 * as a handle, answers to its own presses.
 */
export class SurfacePointer {
  readonly #view: PointerSurface;
  readonly #actions: SurfaceActions;
  /** The last event of each finger or mouse that is down. */
  readonly #down = new Map<number, PointerEvent>();
  #drag: SurfaceDrag | undefined;
  #pinch: { fingers: FingerPair; view: DocumentView; y: number } | null = null;
  #clicks = { count: 0, time: Number.NEGATIVE_INFINITY, x: 0 };
  #touched = false;

  constructor(view: PointerSurface, actions: SurfaceActions) {
    this.#view = view;
    this.#actions = actions;
    const { surface } = view;
    surface.addEventListener('pointerdown', (event) => {
      if (event.target === surface) this.#press(event);
    });
    surface.addEventListener('pointermove', (event) => this.#move(event));
    surface.addEventListener('pointerup', (event) => this.#release(event));
    surface.addEventListener('pointercancel', (event) => this.#release(event));
    surface.addEventListener('lostpointercapture', (event) => this.#release(event));
    surface.addEventListener('pointerleave', () => actions.leave());
    surface.addEventListener('contextmenu', (event) => this.#askForMenu(event));
    surface.addEventListener('keydown', (event) => this.#escape(event), { capture: true });
  }

  /** How many presses this one makes in a row, with hardly any time or way between them. */
  countClicks({ timeStamp, clientX }: PointerEvent): number {
    const { count, time, x } = this.#clicks;
    const again = timeStamp - time <= clickMs && Math.abs(clientX - x) < clickPixels;
    this.#clicks = { count: again ? count + 1 : 1, time: timeStamp, x: clientX };
    return this.#clicks.count;
  }

  #press(event: PointerEvent): void {
    this.#touched = event.pointerType === 'touch';
    if (event.button !== 0) return;
    // The other finger of a pinch has landed beside the lanes.
    if (this.#touched && !event.isPrimary && this.#down.size === 0) return;
    this.#down.set(event.pointerId, event);
    this.#view.surface.setPointerCapture(event.pointerId);
    if (this.#down.size === 1) {
      this.#drag = this.#actions.press(event);
      if (this.#touched) {
        window.addEventListener('pointerdown', this.#pressElsewhere, { capture: true });
      }
    } else if (this.#down.size === 2) {
      this.#takeBackPress(event);
      this.#pinch = { fingers: this.#fingers(), view: this.#view.doc.view, y: this.#fingersY() };
    }
  }

  /** A second finger beside the lanes belongs to a pinch, too: the first one must not drag what it lies on. */
  readonly #pressElsewhere = (event: PointerEvent) => {
    if (event.target !== this.#view.surface && event.pointerType === 'touch') this.#takeBackPress(event);
  };

  #takeBackPress(event: PointerEvent): void {
    this.#drop(event);
    this.#clicks.count = 0;
    this.#actions.pinch?.();
  }

  #move(event: PointerEvent): void {
    if (this.#down.has(event.pointerId)) this.#down.set(event.pointerId, event);
    if (this.#pinch) {
      const { doc, width } = this.#view;
      const { start, end } = pinchView(this.#pinch.view, this.#pinch.fingers, this.#fingers(), width);
      doc.setView(start, end);
      const y = this.#fingersY();
      this.#actions.scrollRows?.(this.#pinch.y - y);
      this.#pinch.y = y;
    } else if (this.#drag) {
      this.#drag.move?.(event);
      // A press that went elsewhere was no click.
      if (Math.abs(event.clientX - this.#clicks.x) >= clickPixels) this.#clicks.count = 0;
    } else {
      this.#actions.hover(event);
    }
  }

  #release(event: PointerEvent): void {
    if (!this.#down.delete(event.pointerId)) return;
    window.removeEventListener('pointerdown', this.#pressElsewhere, { capture: true });
    if (this.#pinch) {
      this.#pinch = null;
      return;
    }
    if (event.type === 'pointercancel') {
      this.#drop(event);
      return;
    }
    const finished = this.#drag;
    this.#drag = undefined;
    finished?.end?.(event);
  }

  /** Ends what is going on and takes back what it did. */
  #drop(event: PointerEvent): void {
    const dropped = this.#drag;
    this.#drag = undefined;
    dropped?.cancel?.(event);
  }

  /** Escape takes a drag back, and does nothing else then. */
  #escape(event: KeyboardEvent): void {
    const [press] = this.#down.values();
    if (event.key !== 'Escape' || !press || !this.#drag) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    this.#drop(press);
  }

  #fingers(): FingerPair {
    const [a, b] = [...this.#down.values()].map((event) => this.#view.pointIn(event).x);
    return fingerPair(a, b);
  }

  #fingersY(): number {
    const [a, b] = [...this.#down.values()].map(({ clientY }) => clientY);
    return (a + b) / 2;
  }

  #askForMenu(event: PointerEvent): void {
    event.preventDefault();
    const byFinger = event.pointerType === 'touch' || (this.#touched && this.#down.size > 0);
    // A finger that has begun to drag only pauses.
    if (byFinger && this.#drag?.started !== false) return;
    this.#drop(event);
    // A finger and the menu key of the keyboard ask for the menu in any case.
    const byButton = !byFinger && event.button === 2 && !event.shiftKey;
    if (byButton && this.#view.app.prefs.get('rightClick') === 'extend') {
      this.#view.extendSelectionTo(this.#view.frameAt(this.#view.pointIn(event).x));
    } else {
      this.#actions.openMenu(event);
    }
  }
}

/** Scrolls a little when a drag has left the surface at the side. Called at every move. */
export function scrollAtEdges({ doc, width }: TimelineView, x: number): void {
  if (x >= 0 && x <= width) return;
  const { start, end } = doc.view;
  const step = (end - start) * (x < 0 ? -scrollShare : scrollShare);
  doc.setView(start + step, end + step);
}
