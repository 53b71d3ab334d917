import type { SessionDocument } from '../../session/document';
import { clipEnd, clipsInRange, trackClips } from '../../session/queries';
import type { MultitrackView } from '../view/multitrack-view';
import type { Row } from '../view/rows';
import { Gesture, hasModifier, isFine } from './gesture';
import { type Hit, isClipHit } from './hit-test';

export interface Box {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

/** Selects the clips that a selection rectangle touches. */
export class Marquee extends Gesture {
  readonly #initialClips: readonly string[];
  readonly #row: Row;
  /** The vertical position of the press, relative to the top of the first row. */
  readonly #pressContentY: number;

  constructor(view: MultitrackView, event: PointerEvent, row: Row) {
    super(view, event);
    this.#row = row;
    this.#pressContentY = this.press.y + view.scrollY;
    this.#initialClips = hasModifier(event) ? [...view.doc.selectedClips] : [];
  }

  protected override drag(event: PointerEvent): void {
    const { view, press } = this;
    const { x, y } = view.pointIn(event);
    const { scrollY, rows, doc } = view;
    // The rectangle begins at the pressed time and row, even if the view has scrolled since.
    const [pressX, pressY] = [view.xOf(press.frame), this.#pressContentY - scrollY];
    const box: Box = {
      left: Math.min(pressX, x),
      right: Math.max(pressX, x),
      top: Math.min(pressY, y),
      bottom: Math.max(pressY, y),
    };
    const [start, end] = [view.frameAt(box.left), view.frameAt(box.right)];
    const touched = rows
      .filter(({ top, height }) => top < box.bottom + scrollY && top + height > box.top + scrollY)
      .flatMap(({ track }) => trackClips(doc.state, track.id))
      .filter((clip) => clip.start <= end && clipEnd(clip) >= start);
    view.marquee = box;
    replaceSelection(view, [...this.#initialClips, ...touched.map(({ id }) => id)]);
  }

  protected override finish(): void {
    this.view.marquee = null;
  }

  protected override click(event: PointerEvent): void {
    placeCursor(this.view, event, this.#row);
  }

  override cancel(): void {
    this.view.marquee = null;
    replaceSelection(this.view, this.#initialClips);
    super.cancel();
  }
}

/** Selects a time range on the tracks between the press and the pointer, and the clips within it. */
export class SelectTime extends Gesture {
  readonly #anchor: number;
  readonly #hit: Exclude<Hit, { part: 'none' }>;
  /** The selection and the cursor before the gesture. */
  readonly #initialSelection: Pick<SessionDocument, 'selection' | 'cursor'> & {
    readonly clips: readonly string[];
  };

  constructor(view: MultitrackView, event: PointerEvent, hit: Exclude<Hit, { part: 'none' }>) {
    super(view, event);
    this.#hit = hit;
    const { hasSelection, selection, cursor, selectedClips } = view.doc;
    this.#initialSelection = { selection, cursor, clips: [...selectedClips] };
    const { frame } = this.press;
    if (!event.shiftKey || !hasSelection) {
      this.#anchor = view.snap(frame, { off: isFine(event) });
    } else {
      const startIsFar = Math.abs(frame - selection.start) >= Math.abs(frame - selection.end);
      this.#anchor = isClipHit(hit) || startIsFar ? selection.start : selection.end;
    }
  }

  protected override drag(event: PointerEvent): void {
    const { view } = this;
    const { app, doc, rows } = view;
    const { x, y } = view.pointIn(event);
    const frame = view.snap(view.frameAt(x), { moves: 'selection', off: isFine(event) });
    const first = rows.findIndex(({ track }) => track.id === this.#hit.row.track.id);
    const under = view.rowAt(Math.min(view.height - 1, Math.max(0, y)));
    const last = under ? rows.indexOf(under) : first;
    const tracks = rows.slice(Math.min(first, last), Math.max(first, last) + 1).map(({ track }) => track.id);
    doc.setSelection(this.#anchor, frame, { tracks });
    if (!app.transport.plays(doc)) doc.setCursor(Math.min(this.#anchor, frame), { silent: true });
    const { start, end } = doc.selection;
    replaceSelection(
      view,
      clipsInRange(doc.state, start, end, tracks).map(({ id }) => id),
    );
  }

  override cancel(): void {
    const { doc } = this.view;
    const { selection, cursor, clips } = this.#initialSelection;
    if (this.started) {
      doc.setSelection(selection.start, selection.end, { tracks: selection.tracks });
      if (!this.view.app.transport.plays(doc)) doc.setCursor(cursor);
      replaceSelection(this.view, clips);
    }
    super.cancel();
  }

  protected override click(event: PointerEvent): void {
    const { view } = this;
    const hit = this.#hit;
    if (!isClipHit(hit)) {
      placeCursor(view, event, hit.row);
      return;
    }
    const frame = view.snap(this.press.frame, { moves: 'playhead', off: isFine(event) });
    view.doc.setSelection(frame, frame);
    if (!hasModifier(event)) view.doc.selectClips([hit.rect.clip.id]);
    view.seek(frame);
  }
}

function placeCursor(view: MultitrackView, event: PointerEvent, row: Row): void {
  const frame = view.snap(view.frameAt(view.pointIn(event).x), { moves: 'playhead', off: isFine(event) });
  view.doc.setSelection(frame, frame, { tracks: [row.track.id] });
  view.seek(frame);
}

/** Selects exactly these clips, without the other clips of their groups. */
function replaceSelection({ doc }: MultitrackView, ids: readonly string[]): void {
  const { selectedClips } = doc;
  if (ids.length === selectedClips.size && ids.every((id) => selectedClips.has(id))) return;
  doc.selectedClips = new Set(ids);
  doc.emit('change', { kind: 'clip-selection' });
}
