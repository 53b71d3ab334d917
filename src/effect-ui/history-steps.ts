import { AudioDocument } from '../audio/audio-document';
import type { AudioState } from '../audio/state';
import type { App } from '../core/app';

/**
 * Calls `onStep` for every step of a file's undo and redo. A jump over several steps gives a call for each. `back`:
 * whether it is an undo.
 */
export function watchHistorySteps(
  app: App,
  onStep: (document: AudioDocument, from: AudioState, to: AudioState, back: boolean) => void,
): void {
  const states = new WeakMap<AudioDocument, AudioState>();
  app.on('doc-change', (document, { kind }) => {
    if (kind !== 'history' || !(document instanceof AudioDocument)) return;
    const { entries, index } = document.history;
    // The first event of a history is always a new step.
    const last = states.get(document) ?? entries[Math.max(0, index - 1)].state;
    states.set(document, document.state);
    let at = entries.findIndex(({ state }) => state === last);
    while (at >= 0 && at !== index) {
      const from = entries[at].state;
      const back = at > index;
      at += back ? -1 : 1;
      onStep(document, from, entries[at].state, back);
    }
  });
}
