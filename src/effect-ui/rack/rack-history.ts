import type { AudioDocument } from '../../audio/audio-document';
import type { AudioState } from '../../audio/state';
import type { App } from '../../core/app';
import type { EffectsRack } from '../../effects/rack/rack';
import { watchHistorySteps } from '../history-steps';
import { changeRackWithSound, getRack } from './rack-store';

/** The racks before and after one was applied, by the state of the file. */
const racks = new WeakMap<AudioState, EffectsRack>();
const unchangedRacks = new WeakSet<EffectsRack>();

/** Stores the current rack for a state of the file, so that undo and redo restore it. */
export function storeRackForState(document: AudioDocument, state = document.state): void {
  const rack = getRack(document);
  racks.set(state, rack);
  unchangedRacks.add(rack);
}

/**
 * Restores the effects when an applied rack is undone, and empties the rack when it is redone. A rack that has been
 * changed since then stays.
 */
export function restoreRacksOnUndo(app: App): void {
  watchHistorySteps(app, (document, _, to) => {
    const rack = racks.get(to);
    if (rack && rack !== getRack(document) && unchangedRacks.has(getRack(document)))
      changeRackWithSound(app, document, rack);
  });
}
