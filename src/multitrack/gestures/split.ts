import { announce } from '../../core/ui/toast';
import { selectionAfterSplit, splitClipsAt } from '../../session/edits/trim';
import type { MultitrackView } from '../view/multitrack-view';
import { Gesture, isFine } from './gesture';
import type { ClipHit } from './hit-test';

/**
 * Splits the clip at the pointer, together with the other selected clips. With Shift, it splits the clips on all
 * tracks.
 */
export class SplitClips extends Gesture {
  readonly #clip: string;
  readonly #all: boolean;

  constructor(view: MultitrackView, event: PointerEvent, { rect }: ClipHit) {
    super(view, event);
    this.#clip = rect.clip.id;
    this.#all = event.shiftKey;
  }

  protected override click(event: PointerEvent): void {
    const { doc } = this.view;
    const { selectedClips, state } = doc;
    const frame = this.view.snap(this.press.frame, { off: isFine(event) });
    const selection = selectedClips.has(this.#clip) ? selectedClips : [this.#clip];
    const split = splitClipsAt(state, this.#all ? null : selection, frame, (id) => doc.sourceLength(id));
    if (split === state) return;
    doc.apply('Split', split, { clips: selectionAfterSplit(state, split, selectedClips) });
    announce('Clip split');
  }
}
