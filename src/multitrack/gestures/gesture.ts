import type { EditPlacement } from '../../core/documents/timeline-document';
import type { SessionState } from '../../session/records';
import type { SurfaceDrag } from '../../timeline/surface-pointer';
import type { MultitrackView } from '../view/multitrack-view';

/** How far a pointer goes before its press is a drag, in layout pixels along either axis. */
const threshold = { mouse: 3, pen: 3, touch: 8 } as const;
/** Ctrl and Command hold the clips back, to place them finely. */
const fineShare = 0.25;

/**
 * An edit that follows the pointer. Every move works out a new state from the one at the press and only shows it; the
 * release records it as one step. So nothing adds up on the way, and to cancel is to show nothing.
 */
export abstract class Gesture implements SurfaceDrag {
  readonly view: MultitrackView;
  /** The state at the press. */
  readonly before: SessionState;
  readonly press: { readonly x: number; readonly y: number };
  started = false;

  constructor(view: MultitrackView, event: PointerEvent) {
    this.view = view;
    this.before = view.doc.state;
    this.press = view.pointIn(event);
  }

  /** Names the step. */
  abstract readonly label: string;

  /** What the session is to look like with the pointer there. */
  protected abstract edit(event: PointerEvent): SessionState;

  /** The pointer was let go where it was pressed. */
  protected click(_event: PointerEvent): void {}

  /** What the step leaves selected. */
  protected placement(_after: SessionState): (EditPlacement & { clips?: string[] }) | undefined {
    return undefined;
  }

  /** How far the pointer has gone, in frames of the session; a quarter of it while it moves finely. */
  protected framesTo(event: PointerEvent): number {
    const share = isFine(event) ? fineShare : 1;
    return (this.view.pointIn(event).x - this.press.x) * this.view.fpp * share;
  }

  move(event: PointerEvent): void {
    const { x, y } = this.view.pointIn(event);
    const least = threshold[event.pointerType as keyof typeof threshold] ?? threshold.mouse;
    this.started ||= Math.max(Math.abs(x - this.press.x), Math.abs(y - this.press.y)) >= least;
    if (this.started) this.view.doc.preview(this.edit(event));
  }

  end(event: PointerEvent): void {
    const { doc } = this.view;
    const after = doc.previewState;
    if (!this.started) this.click(event);
    else if (after) doc.apply(this.label, after, this.placement(after));
  }

  cancel(): void {
    this.view.doc.preview(null);
  }
}

/** Whether the pointer moves finely, past whatever it could snap to. */
export function isFine({ ctrlKey, metaKey }: PointerEvent): boolean {
  return ctrlKey || metaKey;
}
