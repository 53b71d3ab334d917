import { dragThreshold } from '../../core/ui/drag';
import type { SessionPlacement } from '../../session/document';
import type { SessionState } from '../../session/records';
import { type SurfaceDrag, scrollAtEdges } from '../../timeline/surface-pointer';
import type { MultitrackView } from '../view/multitrack-view';

/** Ctrl and Command hold the clips back, to place them finely. */
const fineFactor = 0.25;
const scrollPixels = 12;

/**
 * What goes on between a press on the lanes and its release. One that never moves is a click. By itself it does nothing,
 * but a finger that rests gets the menu.
 */
export class Gesture implements SurfaceDrag {
  readonly view: MultitrackView;
  /** The state at the press. */
  readonly initialState: SessionState;
  readonly press: { readonly x: number; readonly y: number; readonly frame: number };
  started = false;
  #hasStatus = false;
  /** What happens at the release of a press that never became a drag. */
  onClick = (event: PointerEvent): void => this.click(event);

  constructor(view: MultitrackView, event: PointerEvent) {
    const { x, y } = view.pointIn(event);
    this.view = view;
    this.initialState = view.doc.state;
    this.press = { x, y, frame: view.frameAt(x) };
    view.gesture = this;
  }

  /** The pointer is there now. */
  protected drag(_event: PointerEvent): void {}

  /** The pointer was let go after it had moved. */
  protected finish(_event: PointerEvent): void {}

  /** The pointer was let go where it was pressed. */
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

  /** Says in the status bar how far the drag has led. That stands there until it ends. */
  protected showStatus(text: string): void {
    this.#hasStatus = true;
    this.view.app.setStatus(text, { temporary: true });
  }

  /** How far the pointer has gone, in frames of the session; a quarter of it while it moves finely. */
  protected draggedFrames(event: PointerEvent): number {
    const distance = this.view.frameAt(this.view.pointIn(event).x) - this.press.frame;
    return distance * (isFine(event) ? fineFactor : 1);
  }
}

/**
 * A gesture that edits. Every move works out a new state from the one at the press and only shows it; the release records
 * it as one step. So nothing adds up on the way, and to cancel is to show nothing.
 */
export abstract class EditGesture extends Gesture {
  /** Names the step. */
  protected abstract readonly label: string;

  /** What the session is to look like with the pointer there. */
  protected abstract edit(event: PointerEvent): SessionState;

  /** What the step leaves selected. */
  protected placement(_after: SessionState): SessionPlacement | undefined {
    return undefined;
  }

  /** False once the session has moved on, such as by a take that was recorded: a drag would take that back. */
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

/** Scrolls the rows a little when the pointer has left them. */
export function scrollRowsAtEdges(view: MultitrackView, y: number): void {
  if (y < 0) view.scrollBy(-scrollPixels);
  else if (y > view.height) view.scrollBy(scrollPixels);
}

/** Whether the pointer moves finely, past whatever it could snap to. */
export function isFine({ ctrlKey, metaKey }: PointerEvent): boolean {
  return ctrlKey || metaKey;
}

/** Whether a press adds to what is selected. */
export function hasModifier({ shiftKey, ctrlKey, metaKey }: MouseEvent): boolean {
  return shiftKey || ctrlKey || metaKey;
}
