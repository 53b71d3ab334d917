import { AudioDocument } from '../audio/audio-document';
import type { AudioState } from '../audio/state';
import type { App } from '../core/app';
import type { FrameRange } from '../engine/mix/play-path';

const selections = new WeakMap<AudioState, FrameRange>();

/** Has the selection come back whenever the file does to this state, whose length its neighbours do not have. */
export function keepSelectionWithState(state: AudioState, selection: FrameRange): void {
  selections.set(state, selection);
}

/** An effect that is undone to be tried with other settings then works on the same audio again. */
export function followHistoryWithSelections(app: App): void {
  app.on('doc-change', (document, { kind }) => {
    if (kind !== 'history' || !(document instanceof AudioDocument)) return;
    const selection = selections.get(document.state);
    if (selection) document.setSelection(selection.start, selection.end);
  });
}
