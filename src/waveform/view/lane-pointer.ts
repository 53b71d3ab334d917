import type { DocumentView } from '../../core/documents/document';
import type { Drag } from '../../core/ui/drag';
import { type FingerPair, fingerPair, pinchView } from '../../timeline/pinch';
import { reportHover } from './hover';
import { openLaneMenu } from './lane-menu';
import { SelectingDrag } from './selecting';
import type { WaveformView } from './waveform-view';

const longPressMs = 550;
const clickMs = 400;
const clickPixels = 6;

/** Turns presses on the lanes into selections, clicks, pinches and menus, or hands them to a layer. */
export class LanePointer {
  readonly #view: WaveformView;
  /** The last event of each finger or mouse that is down. */
  readonly #down = new Map<number, PointerEvent>();
  #gesture: Drag | null = null;
  #pinch: { fingers: FingerPair; view: DocumentView } | null = null;
  #longPress: ReturnType<typeof setTimeout> | undefined;
  #clicks = { count: 0, time: Number.NEGATIVE_INFINITY, x: 0 };
  #touched = false;
  /** Whether the finger that is down has opened the menu. */
  #held = false;

  constructor(view: WaveformView) {
    this.#view = view;
    const { surface } = view;
    surface.addEventListener('pointerdown', (event) => this.#press(event));
    surface.addEventListener('pointermove', (event) => this.#move(event));
    surface.addEventListener('pointerup', (event) => this.#release(event));
    surface.addEventListener('pointercancel', (event) => this.#release(event));
    surface.addEventListener('lostpointercapture', (event) => this.#release(event));
    surface.addEventListener('pointerleave', () => view.app.emit('cursor-data', null));
    surface.addEventListener('contextmenu', (event) => this.#askForMenu(event));
    surface.addEventListener('touchend', (event) => {
      // Lifted, the finger would click on what now lies under it in the menu.
      if (this.#held) event.preventDefault();
    });
  }

  #press(event: PointerEvent): void {
    this.#touched = event.pointerType === 'touch';
    this.#held = false;
    if (event.button !== 0) return;
    this.#down.set(event.pointerId, event);
    this.#view.surface.setPointerCapture(event.pointerId);
    if (this.#down.size === 1) {
      this.#gesture = this.#offerToLayers(event) ?? this.#select(event);
    } else if (this.#down.size === 2) {
      this.#drop(event);
      this.#pinch = { fingers: this.#fingers(), view: this.#view.doc.view };
    }
  }

  #move(event: PointerEvent): void {
    if (this.#down.has(event.pointerId)) this.#down.set(event.pointerId, event);
    if (this.#pinch) {
      const { start, end } = pinchView(
        this.#pinch.view,
        this.#pinch.fingers,
        this.#fingers(),
        this.#view.width,
      );
      this.#view.doc.setView(start, end);
    } else if (this.#gesture) {
      this.#gesture.move?.(event);
      if (this.#gesture instanceof SelectingDrag && this.#gesture.started) clearTimeout(this.#longPress);
      // A press that went elsewhere was no click.
      if (Math.abs(event.clientX - this.#clicks.x) >= clickPixels) this.#clicks.count = 0;
    } else {
      reportHover(this.#view, event);
    }
  }

  #release(event: PointerEvent): void {
    if (!this.#down.delete(event.pointerId)) return;
    if (this.#pinch) {
      this.#pinch = null;
      return;
    }
    if (event.type === 'pointercancel') {
      this.#drop(event);
      return;
    }
    clearTimeout(this.#longPress);
    const finished = this.#gesture;
    this.#gesture = null;
    finished?.end?.(event);
  }

  /** Ends what is going on and takes back what it did. */
  #drop(event: PointerEvent): void {
    clearTimeout(this.#longPress);
    const dropped = this.#gesture;
    this.#gesture = null;
    dropped?.cancel?.(event);
  }

  #fingers(): FingerPair {
    const [a, b] = [...this.#down.values()].map((event) => this.#view.pointIn(event).x);
    return fingerPair(a, b);
  }

  #offerToLayers(press: PointerEvent): Drag | undefined {
    const layer = this.#view.visibleLayers().find(({ pointer }) => pointer?.(press, 'down') === true);
    return (
      layer && {
        move: (event) => layer.pointer?.(event, 'move'),
        end: (event) => layer.pointer?.(event, 'up'),
        cancel: (event) => layer.pointer?.(event, 'cancel'),
      }
    );
  }

  /** One press selects or places the playhead, a second one takes what is in view, a third one everything. */
  #select(press: PointerEvent): Drag | null {
    const { doc } = this.#view;
    const { count, time, x } = this.#clicks;
    const again = press.timeStamp - time <= clickMs && Math.abs(press.clientX - x) < clickPixels;
    this.#clicks = { count: again ? count + 1 : 1, time: press.timeStamp, x: press.clientX };
    if (this.#clicks.count === 2) {
      doc.setSelection(Math.max(0, doc.view.start), Math.min(doc.length, doc.view.end));
      return null;
    }
    if (this.#clicks.count > 2) {
      doc.setSelection(0, doc.length);
      return null;
    }
    if (this.#touched) this.#longPress = setTimeout(() => this.#holdForMenu(press), longPressMs);
    return new SelectingDrag(this.#view, press);
  }

  /** A finger that stays where it is asks for the menu. Some phones say so themselves, some do not. */
  #holdForMenu(press: PointerEvent): void {
    if (!(this.#gesture instanceof SelectingDrag) || this.#gesture.started) return;
    this.#drop(press);
    this.#held = true;
    openLaneMenu(this.#view, press);
  }

  #askForMenu(event: PointerEvent): void {
    event.preventDefault();
    if (event.pointerType === 'touch' || (this.#touched && this.#down.size > 0)) {
      this.#holdForMenu(event);
      return;
    }
    this.#drop(event);
    const rightClickExtends = this.#view.app.prefs.get('rightClick') === 'extend';
    // The menu key of the keyboard asks for the menu in any case.
    if (rightClickExtends && event.button === 2 && !event.shiftKey) {
      this.#view.extendSelectionTo(this.#view.frameAt(this.#view.pointIn(event).x));
    } else {
      openLaneMenu(this.#view, event);
    }
  }
}
