import type { DocumentSelection } from '../../core/documents/document';
import { dragThreshold } from '../../core/ui/drag';
import { type SurfaceDrag, scrollAtEdges } from '../../timeline/surface-pointer';
import { channelsToSelect } from './lanes';
import type { WaveformView } from './waveform-view';

export const grabPixels = 6;
/** A finger hides the edge that it reaches for. */
const touchGrabPixels = 16;

/**
 * The end of the selection that stays where it is while a press at `frame` moves the other one, or the
 * cursor when Shift starts a selection from there. Undefined for a press that starts anew.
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
 * A drag that selects. Let go before it has moved, it puts the playhead where it was pressed; the second click in a row
 * takes what is in view, the third one everything.
 */
export class SelectionDrag implements SurfaceDrag {
  started: boolean;
  readonly #view: WaveformView;
  readonly #anchor: number;
  readonly #x: number;
  readonly #threshold: number;
  readonly #clickCount: number;
  readonly #before: { selection: DocumentSelection; cursor: number };
  /** What to select in; undefined leaves the channels as they are. */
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
    this.#threshold = dragThreshold(press);
    this.#before = { selection: doc.selection, cursor: doc.cursor };
    this.#channels =
      anchor === undefined ? channelsToSelect(y, view.lanes(), view.waveHeight) : doc.selection.channels;
    // A finger that only taps or rests near an edge leaves it where it is.
    this.started = anchor !== undefined && !isTouch;
    if (this.started) this.#selectTo(x);
  }

  move(event: PointerEvent): void {
    const { x } = this.#view.pointIn(event);
    if (!this.started && Math.abs(x - this.#x) < this.#threshold) return;
    this.started = true;
    this.#selectTo(x);
    scrollAtEdges(this.#view, x);
  }

  end(): void {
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
    const frame = this.#view.snap(this.#view.frameAt(this.#x));
    doc.setSelection(frame, frame, { channels: doc.selection.channels.map(() => true) });
    this.#view.seek(frame);
  }

  cancel(): void {
    if (!this.started) return;
    const { selection, cursor } = this.#before;
    this.#view.doc.setCursor(cursor, { silent: true });
    this.#view.doc.setSelection(selection.start, selection.end, { channels: selection.channels });
  }

  #selectTo(x: number): void {
    const { app, doc } = this.#view;
    const frame = this.#view.snap(Math.min(doc.length, Math.max(0, this.#view.frameAt(x))));
    if (!app.transport.plays(doc)) doc.setCursor(Math.min(this.#anchor, frame), { silent: true });
    doc.setSelection(this.#anchor, frame, { channels: this.#channels });
  }
}
