import { moveClips } from '../../session/edits/clips';
import { audioTracks } from '../../session/queries';
import type { SessionState } from '../../session/records';
import type { ClipRect } from '../view/clip-rects';
import type { MultitrackView } from '../view/multitrack-view';
import { Gesture } from './gesture';

/** The selected clips follow the pointer, to other tracks too. */
export class MoveClips extends Gesture {
  readonly #ids: readonly string[];
  readonly #row: number;
  #lastRow: number;

  constructor(view: MultitrackView, event: PointerEvent, { row }: ClipRect) {
    super(view, event);
    this.#ids = [...view.doc.selectedClips];
    this.#row = this.#lastRow = audioTracks(this.before).findIndex(({ id }) => id === row.track.id);
  }

  get label(): string {
    return this.#ids.length > 1 ? 'Move Clips' : 'Move Clip';
  }

  protected override edit(event: PointerEvent): SessionState {
    const under = this.view.rowAt(this.view.pointIn(event).y)?.track.id;
    const row = audioTracks(this.before).findIndex(({ id }) => id === under);
    if (row >= 0) this.#lastRow = row;
    return moveClips(this.before, this.#ids, this.framesTo(event), this.#lastRow - this.#row);
  }
}
