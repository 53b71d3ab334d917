import { dragThreshold } from '../../core/ui/drag';
import type { SessionPlacement } from '../../session/document';
import type { SessionState } from '../../session/records';
import { type SurfaceDrag, scrollAtEdges } from '../../timeline/surface-pointer';
import type { MultitrackView } from '../view/multitrack-view';

/** The factor by which drags are slowed down while Ctrl or Command is held. */
const fineFactor = 0.25;
const scrollPixels = 12;

/**
 * A gesture on the lanes, from the press to the release. Without movement, it is a click. This base class does nothing,
 * but a long press opens the context menu.
 */
export class Gesture implements SurfaceDrag {
  readonly view: MultitrackView;
  /** The session at the press. */
  readonly initialState: SessionState;
  readonly press: { readonly x: number; readonly y: number; readonly frame: number };
  started = false;
  #hasStatus = false;
  /** Called at the release if the pointer did not move. */
  onClick = (event: PointerEvent): void => this.click(event);

  constructor(view: MultitrackView, event: PointerEvent) {
    const { x, y } = view.pointIn(event);
    this.view = view;
    this.initialState = view.doc.state;
    this.press = { x, y, frame: view.frameAt(x) };
    view.gesture = this;
  }

  /** Called for each movement of the pointer. */
  protected drag(_event: PointerEvent): void {}

  /** Called at the release after a movement. */
  protected finish(_event: PointerEvent): void {}

  /** Called at the release without a movement. */
  protected click(_event: PointerEvent): void {}

  move(event: PointerEvent): void {
    const { view } = this;
    const { x, y } = view.pointIn(event);
    const moved = Math.max(Math.abs(x - this.press.x), Math.abs(y - this.press.y));
    this.started ||= moved >= dragThreshold(event);
    if (!this.started) return;
    view.snapLine = null;
    this.drag(event);
    view.invalidate('overlay');
    scrollAtEdges(view, x);
    this.scrollRows(y);
  }

  end(event: PointerEvent): void {
    this.#release();
    if (this.started) {
      this.finish(event);
    } else {
      this.view.doc.preview(null);
      this.onClick(event);
    }
    this.view.invalidate('overlay');
  }

  cancel(): void {
    this.#release();
    this.view.doc.preview(null);
    this.view.invalidate('overlay');
  }

  protected scrollRows(y: number): void {
    scrollRowsAtEdges(this.view, y);
  }

  #release(): void {
    this.view.gesture = null;
    this.view.snapLine = null;
    if (this.#hasStatus) this.view.app.setStatus('', { temporary: true });
  }

  /** Shows the current value in the status bar until the gesture ends. */
  protected showStatus(text: string): void {
    this.#hasStatus = true;
    this.view.app.setStatus(text, { temporary: true });
  }

  /** The dragged distance in frames, reduced for fine positioning. */
  protected draggedFrames(event: PointerEvent): number {
    const distance = this.view.frameAt(this.view.pointIn(event).x) - this.press.frame;
    return distance * (isFine(event) ? fineFactor : 1);
  }
}

/**
 * A gesture that edits the session. Each movement computes a preview from the state at the press, so errors don't
 * accumulate. The release applies the last preview as one undo step; cancelling discards it.
 */
export abstract class EditGesture extends Gesture {
  /** The label of the undo step. */
  protected abstract readonly label: string;

  /** Returns the edited session for the current pointer position. */
  protected abstract edit(event: PointerEvent): SessionState;

  /** The selection after the edit. */
  protected placement(_after: SessionState): SessionPlacement | undefined {
    return undefined;
  }

  /** False if the session has changed since the press, for example by a recorded take. The drag would revert that. */
  protected get isCurrent(): boolean {
    return this.view.doc.state === this.initialState;
  }

  protected override drag(event: PointerEvent): void {
    if (this.isCurrent) this.view.doc.preview(this.edit(event));
  }

  protected override finish(_event: PointerEvent): void {
    const { doc } = this.view;
    const after = doc.previewState;
    if (after) doc.apply(this.label, after, this.placement(after));
  }
}

/** Scrolls the rows while the pointer is above or below the lanes. */
export function scrollRowsAtEdges(view: MultitrackView, y: number): void {
  if (y < 0) view.scrollBy(-scrollPixels);
  else if (y > view.height) view.scrollBy(scrollPixels);
}

/** Whether the keys for fine positioning are held, which also disable snapping. */
export function isFine({ ctrlKey, metaKey }: PointerEvent): boolean {
  return ctrlKey || metaKey;
}

/** Whether a key is held with which clicks extend the selection. */
export function hasModifier({ shiftKey, ctrlKey, metaKey }: MouseEvent): boolean {
  return shiftKey || ctrlKey || metaKey;
}
