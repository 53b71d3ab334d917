import type { AudioDocument } from '../../audio/audio-document';
import type { AudioState } from '../../audio/state';
import type { App } from '../../core/app';
import type { EffectsRack } from '../../effects/rack/rack';
import { watchHistorySteps } from '../history-steps';
import { changeRackWithSound, getRack } from './rack-store';

/** The racks before and after one was applied, by the file's state there. */
const racks = new WeakMap<AudioState, EffectsRack>();
const unchangedRacks = new WeakSet<EffectsRack>();

/** Has the rack come back whenever the file does to its present state. */
export function storeRackForState(document: AudioDocument, state = document.state): void {
  const rack = getRack(document);
  racks.set(state, rack);
  unchangedRacks.add(rack);
}

/** Undoing an applied rack brings its effects back, and redoing it empties the rack. One that was changed since stays. */
export function restoreRacksOnUndo(app: App): void {
  watchHistorySteps(app, (document, _, to) => {
    const rack = racks.get(to);
    if (rack && rack !== getRack(document) && unchangedRacks.has(getRack(document)))
      changeRackWithSound(app, document, rack);
  });
}
