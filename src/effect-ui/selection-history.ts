import type { AudioState } from '../audio/state';
import type { App } from '../core/app';
import type { FrameRange } from '../engine/mix/play-path';
import { followHistorySteps } from './history-steps';

/** What undo and redo select, by the states that they go from and to. */
const selections = new WeakMap<AudioState, WeakMap<AudioState, FrameRange>>();

/** Has undo or redo select a range on the way from one state to another of a different length. */
export function keepSelectionForStep(from: AudioState, to: AudioState, selection: FrameRange): void {
  selections.set(from, (selections.get(from) ?? new WeakMap()).set(to, selection));
}

/** An effect that is undone to be tried with other settings then works on the same audio again. */
export function followHistoryWithSelections(app: App): void {
  followHistorySteps(app, (document, from, to) => {
    const selection = selections.get(from)?.get(to);
    if (selection) document.setSelection(selection.start, selection.end);
  });
}
