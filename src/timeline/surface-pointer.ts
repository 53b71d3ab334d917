import type { DocumentView } from '../core/documents/document';
import { type Drag, isMainPress } from '../core/ui/drag';
import { type FingerPair, fingerPair, pinchView } from './pinch';
import type { TimelineView } from './timeline-view';

const clickMs = 400;
const clickPixels = 6;
/** The fraction of the view by which each pointer move outside of the surface scrolls. */
const scrollShare = 0.02;

/** A drag on the lanes. */
export interface SurfaceDrag extends Drag {
  /** False while the drag may still become a click or a long press, which opens the menu. */
  readonly started?: boolean;
}

/** The parts of a view that gesture recognition needs. */
type PointerSurface = Pick<
  TimelineView,
  'app' | 'doc' | 'surface' | 'width' | 'pointIn' | 'frameAt' | 'extendSelectionTo'
>;

/** The callbacks for gestures on the lanes. */
export interface SurfaceActions {
  /**
   * Called for a press of the main button or the first finger. Returns no drag if the press alone completes the action.
   */
  press(event: PointerEvent): SurfaceDrag | undefined;
  /** Called when the pointer moves without a press. */
  hover(event: PointerEvent): void;
  leave(): void;
  openMenu(event: MouseEvent): void;
  /** Called for a second finger, which starts a pinch. Reverts what the press of the first finger has done. */
  pinch?(): void;
  /** Called when two fingers move vertically. Positive: upwards. */
  scrollRows?(pixels: number): void;
}

/**
 * Recognizes gestures on the lanes: drags, clicks, pinches and calls of the context menu, by mouse, pen and touch.
 * Elements on the lanes, such as handles, handle their own presses.
 */
export class SurfacePointer {
  readonly #view: PointerSurface;
  readonly #actions: SurfaceActions;
  /** The last event of each pressed pointer, by its id. */
  readonly #down = new Map<number, PointerEvent>();
  #drag: SurfaceDrag | undefined;
  #pinch: { fingers: FingerPair; view: DocumentView; y: number } | null = null;
  #clicks = { count: 0, time: Number.NEGATIVE_INFINITY, x: 0 };
  #isTouch = false;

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
    surface.addEventListener('contextmenu', (event) => this.#onContextMenu(event));
    surface.addEventListener('keydown', (event) => this.#onKeyDown(event), { capture: true });
  }

  /** Returns the number of successive clicks including this press: 2 for a double-click. */
  countClicks({ timeStamp, clientX }: PointerEvent): number {
    const { count, time, x } = this.#clicks;
    const again = timeStamp - time <= clickMs && Math.abs(clientX - x) < clickPixels;
    this.#clicks = { count: again ? count + 1 : 1, time: timeStamp, x: clientX };
    return this.#clicks.count;
  }

  #press(event: PointerEvent): void {
    this.#isTouch = event.pointerType === 'touch';
    if (!isMainPress(event)) return;
    // The first finger of this pinch is outside of the lanes.
    if (this.#isTouch && !event.isPrimary && this.#down.size === 0) return;
    this.#down.set(event.pointerId, event);
    this.#view.surface.setPointerCapture(event.pointerId);
    if (this.#down.size === 1) {
      this.#drag = this.#actions.press(event);
      if (this.#isTouch) {
        window.addEventListener('pointerdown', this.#pressElsewhere, { capture: true });
      }
    } else if (this.#down.size === 2) {
      this.#cancelPress(event);
      this.#pinch = { fingers: this.#fingers(), view: this.#view.doc.view, y: this.#fingersY() };
    }
  }

  /** A second finger outside of the lanes starts a pinch, too. The first one must not drag anything then. */
  readonly #pressElsewhere = (event: PointerEvent) => {
    if (event.target !== this.#view.surface && event.pointerType === 'touch') this.#cancelPress(event);
  };

  #cancelPress(event: PointerEvent): void {
    this.#cancelDrag(event);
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
      // A press that moves is no click.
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
      this.#cancelDrag(event);
      return;
    }
    const finished = this.#drag;
    this.#drag = undefined;
    finished?.end?.(event);
  }

  /** Cancels the current drag and reverts it. */
  #cancelDrag(event: PointerEvent): void {
    const dropped = this.#drag;
    this.#drag = undefined;
    dropped?.cancel?.(event);
  }

  /** Cancels the current drag by Escape, which then does nothing else. */
  #onKeyDown(event: KeyboardEvent): void {
    const [press] = this.#down.values();
    if (event.key !== 'Escape' || !press || !this.#drag) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    this.#cancelDrag(press);
  }

  #fingers(): FingerPair {
    const [a, b] = [...this.#down.values()].map((event) => this.#view.pointIn(event).x);
    return fingerPair(a, b);
  }

  #fingersY(): number {
    const [a, b] = [...this.#down.values()].map(({ clientY }) => clientY);
    return (a + b) / 2;
  }

  #onContextMenu(event: PointerEvent): void {
    event.preventDefault();
    const isLongPress = event.pointerType === 'touch' || (this.#isTouch && this.#down.size > 0);
    // A pause during a drag by touch is no long press.
    if (isLongPress && this.#drag?.started !== false) return;
    this.#cancelDrag(event);
    // A long press and the menu key of the keyboard always open the menu.
    const isRightClick = !isLongPress && event.button === 2 && !event.shiftKey;
    if (isRightClick && this.#view.app.prefs.get('rightClick') === 'extend') {
      this.#view.extendSelectionTo(this.#view.frameAt(this.#view.pointIn(event).x));
    } else {
      this.#actions.openMenu(event);
    }
  }
}

/** Scrolls a little if a drag has left the surface to the left or right. Called for every move. */
export function scrollAtEdges({ doc, width }: TimelineView, x: number): void {
  if (x >= 0 && x <= width) return;
  const { start, end } = doc.view;
  const step = (end - start) * (x < 0 ? -scrollShare : scrollShare);
  doc.setView(start + step, end + step);
}
