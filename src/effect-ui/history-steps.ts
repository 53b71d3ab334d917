import { AudioDocument } from '../audio/audio-document';
import type { AudioState } from '../audio/state';
import type { App } from '../core/app';

/**
 * Tells of every step that a file goes through its history, one by one also where it jumps over several, and whether
 * it goes back.
 */
export function watchHistorySteps(
  app: App,
  onStep: (document: AudioDocument, from: AudioState, to: AudioState, back: boolean) => void,
): void {
  const states = new WeakMap<AudioDocument, AudioState>();
  app.on('doc-change', (document, { kind }) => {
    if (kind !== 'history' || !(document instanceof AudioDocument)) return;
    const { entries, index } = document.history;
    // The first thing that happens to a history is a step.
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
