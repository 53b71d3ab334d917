import type { DocumentSelection } from '../../core/documents/document';
import { dragThreshold } from '../../core/ui/drag';
import { type SurfaceDrag, scrollAtEdges } from '../../timeline/surface-pointer';
import { channelsToSelect } from './lanes';
import type { WaveformView } from './waveform-view';

/** The distance from an edge of the selection within which a press drags the edge. */
export const grabPixels = 6;
/** Larger, since a finger hides the edge below it. */
const touchGrabPixels = 16;
/**
 * The time in milliseconds from which a press on an edge with the mouse is no click if it moves at all. Heuristic.
 * Lower: clicks that slip by a pixel move the edge. Higher: short drags deselect.
 */
const maxClickMs = 300;

/**
 * The fixed end of the selection during a drag. A press near an edge, or with Shift, moves the nearer edge, so the
 * other one is fixed. With Shift and no selection it is the cursor. Undefined: the press starts a new selection.
 */
function selectionAnchor(
  frame: number,
  maxDistance: number,
  shift: boolean,
  { start, end }: DocumentSelection,
  cursor: number,
): number | undefined {
  const toStart = Math.abs(frame - start);
  const toEnd = Math.abs(frame - end);
  if (start === end) return shift ? cursor : undefined;
  if (!shift && Math.min(toStart, toEnd) >= maxDistance) return undefined;
  return toStart < toEnd ? end : start;
}

/**
 * A drag that selects a range. Without movement, it is a click: a single one moves the playhead, a double click selects
 * the visible range, and a triple click the whole file.
 */
export class SelectionDrag implements SurfaceDrag {
  started: boolean;
  readonly #view: WaveformView;
  readonly #anchor: number;
  /** The same end without snapping. */
  readonly #exactAnchor: number;
  /** Where a click without movement puts the playhead. */
  readonly #clicked: number;
  readonly #x: number;
  readonly #threshold: number;
  /** The time from which a movement below the threshold is a nudge. */
  readonly #nudgeFrom: number;
  /** The distance in frames of a nudged edge from the pointer. Null: no nudge. */
  #offset: number | null = null;
  readonly #clickCount: number;
  readonly #before: { selection: DocumentSelection; cursor: number };
  /** The channels to select in. Undefined: unchanged. */
  readonly #channels: boolean[] | undefined;

  constructor(view: WaveformView, press: PointerEvent, clickCount = 1) {
    const { doc, fpp } = view;
    const { x, y } = view.pointIn(press);
    const frame = view.frameAt(x);
    const isTouch = press.pointerType === 'touch';
    const maxDistance = (isTouch ? touchGrabPixels : grabPixels) * fpp;
    const anchor =
      clickCount === 1
        ? selectionAnchor(frame, maxDistance, press.shiftKey, doc.selection, doc.cursor)
        : undefined;
    this.#view = view;
    this.#x = x;
    this.#clickCount = clickCount;
    this.#anchor = anchor ?? view.snap(frame);
    this.#exactAnchor = anchor ?? Math.round(frame);
    const { start, end } = doc.selection;
    this.#clicked = anchor === undefined ? this.#anchor : anchor === start ? end : start;
    this.#threshold = dragThreshold(press);
    const canNudge = anchor !== undefined && press.pointerType === 'mouse';
    this.#nudgeFrom = canNudge ? press.timeStamp + maxClickMs : Number.POSITIVE_INFINITY;
    this.#before = { selection: doc.selection, cursor: doc.cursor };
    this.#channels =
      anchor === undefined ? channelsToSelect(y, view.lanes(), view.waveHeight) : doc.selection.channels;
    // A click or a tap near an edge puts the playhead on it, for example to paste there what was copied.
    this.started = anchor !== undefined && press.shiftKey;
    if (this.started) this.#selectTo(x);
  }

  move(event: PointerEvent): void {
    const { x } = this.#view.pointIn(event);
    if (!this.started) {
      if (this.#isNudge(event)) this.#offset = this.#clicked - this.#view.frameAt(this.#x);
      else if (Math.abs(x - this.#x) < this.#threshold) return;
    }
    this.started = true;
    this.#selectTo(x);
    scrollAtEdges(this.#view, x);
  }

  end(event: PointerEvent): void {
    // The last movement may have been too early.
    if (!this.started && this.#isNudge(event)) this.move(event);
    if (this.started) return;
    const { doc } = this.#view;
    if (this.#clickCount === 2) {
      doc.setSelection(Math.max(0, doc.view.start), Math.min(doc.length, doc.view.end));
      return;
    }
    if (this.#clickCount > 2) {
      doc.setSelection(0, doc.length);
      return;
    }
    const frame = this.#clicked;
    doc.setSelection(frame, frame, { channels: doc.selection.channels.map(() => true) });
    this.#view.seek(frame);
  }

  cancel(): void {
    if (!this.started) return;
    const { selection, cursor } = this.#before;
    this.#view.doc.setCursor(cursor, { silent: true });
    this.#view.doc.setSelection(selection.start, selection.end, { channels: selection.channels });
  }

  /** Whether an edge was held for longer than a click, and moved by less than the threshold of a drag. */
  #isNudge(event: PointerEvent): boolean {
    const distance = Math.abs(this.#view.pointIn(event).x - this.#x);
    // On scaled displays, a pixel of the screen is a fraction of one of the page.
    const isMoved = distance * devicePixelRatio >= 0.5;
    return event.timeStamp >= this.#nudgeFrom && isMoved && distance < this.#threshold;
  }

  #selectTo(x: number): void {
    const { app, doc, fpp } = this.#view;
    const exact = Math.min(doc.length, Math.max(0, this.#view.frameAt(x) + (this.#offset ?? 0)));
    const target = this.#view.snap(exact);
    // A nudge only snaps to the pixel where the edge is, or the edge would jump or stay.
    const isNudge = this.#offset !== null && Math.abs(x - this.#x) < this.#threshold;
    const isFar = Math.abs(target - exact) > fpp / devicePixelRatio / 2;
    const snapped = isNudge && isFar ? Math.round(exact) : target;
    // If both ends snap to the same place, a short drag would select nothing. That is right only below one pixel.
    const isShort = snapped === this.#anchor && Math.abs(exact - this.#exactAnchor) >= fpp;
    const [anchor, frame] = isShort ? [this.#exactAnchor, Math.round(exact)] : [this.#anchor, snapped];
    if (!app.transport.plays(doc)) doc.setCursor(Math.min(anchor, frame), { silent: true });
    doc.setSelection(anchor, frame, { channels: this.#channels });
  }
}
