import { slipClip, trimClip } from '../../session/edits/trim';
import { clipEnd, findClip } from '../../session/queries';
import type { ClipEdge, SessionState } from '../../session/records';
import type { MultitrackView } from '../view/multitrack-view';
import { EditGesture, isFine } from './gesture';
import type { ClipHit } from './hit-test';

/** Trims an edge of a clip, within the limits of its source. */
export class TrimClip extends EditGesture {
  readonly label = 'Trim Clip';
  readonly #id: string;
  readonly #edge: ClipEdge;
  readonly #from: number;
  readonly #sourceLength: number;

  constructor(view: MultitrackView, event: PointerEvent, { rect: { clip }, part }: ClipHit) {
    super(view, event);
    this.#id = clip.id;
    this.#edge = part === 'edgeIn' ? 'in' : 'out';
    this.#from = this.#edge === 'in' ? clip.start : clipEnd(clip);
    this.#sourceLength = sourceLengthOf(view, clip.sourceId);
  }

  protected override edit(event: PointerEvent): SessionState {
    const unsnapped = this.#from + this.draggedFrames(event);
    const frame = this.view.snap(unsnapped, { exclude: new Set([this.#id]), off: isFine(event) });
    if (frame !== Math.round(unsnapped)) this.view.snapLine = frame;
    return trimClip(this.initialState, this.#id, this.#edge, frame, this.#sourceLength);
  }
}

/** Moves the audio within a clip whose edges stay in place. */
export class SlipClip extends EditGesture {
  readonly label = 'Slip Clip';
  readonly #id: string;

  constructor(view: MultitrackView, event: PointerEvent, { rect }: ClipHit) {
    super(view, event);
    this.#id = rect.clip.id;
  }

  protected override edit(event: PointerEvent): SessionState {
    const { sourceId } = findClip(this.initialState, this.#id)!;
    return slipClip(
      this.initialState,
      this.#id,
      this.draggedFrames(event),
      sourceLengthOf(this.view, sourceId),
    );
  }
}

/** Sources that are missing have no known length, so they set no limit. */
function sourceLengthOf({ doc }: MultitrackView, sourceId: string): number {
  return doc.sourceLength(sourceId) || Number.POSITIVE_INFINITY;
}
