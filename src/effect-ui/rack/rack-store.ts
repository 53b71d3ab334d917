import { type AudioDocument, activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { EffectValues } from '../../effects/params';
import {
  activeRackSlots,
  createRack,
  createRackSlot,
  type EffectsRack,
  rackIsActive,
  setRackSlot,
} from '../../effects/rack/rack';
import { getEffect } from '../../effects/registry';
import type { MixGraph } from '../../engine/mix/graph';
import { addRackToGraph } from './rack-graph';

declare module '../../core/services' {
  interface AppEvents {
    /** A file's Effects Rack has changed. */
    rack: [document: AudioDocument];
  }
}

/** Racks are kept while their document is open, and are never saved. */
const racks = new WeakMap<AudioDocument, EffectsRack>();

/** The number of times that a file's rack was changed together with its sound. */
const changesWithSound = new WeakMap<AudioDocument, number>();

export function getRack(document: AudioDocument): EffectsRack {
  const rack = racks.get(document) ?? createRack();
  racks.set(document, rack);
  return rack;
}

/** Whether the file plays through an active rack that changes its sound. Meters don't, but its gains do. */
export function playsThroughRack(document: AudioDocument): boolean {
  const rack = racks.get(document);
  if (!rackIsActive(rack)) return false;
  const hasGain = rack.input + rack.output !== 0;
  return hasGain || activeRackSlots(rack).some(({ definition }) => !definition.measureOnly);
}

export function setRack(app: App, document: AudioDocument, rack: EffectsRack): void {
  racks.set(document, rack);
  if (document === app.active) app.syncGraph();
  app.emit('rack', document);
}

/**
 * Changes the rack together with the sound, as when it is applied. The tracks get new ids, so that the player
 * crossfades from old to new, and the new sound never passes through the old rack.
 */
export function changeRackWithSound(app: App, document: AudioDocument, rack: EffectsRack): void {
  changesWithSound.set(document, (changesWithSound.get(document) ?? 0) + 1);
  setRack(app, document, rack);
}

/** Adds the rack of a file to its graph. */
export function addDocumentRackToGraph(graph: MixGraph, document: AudioDocument): void {
  addRackToGraph(graph, racks.get(document), document);
  for (const track of graph.tracks) track.id = currentTrackId(document, track.id);
}

/** The current id of a track in the file's graph. */
export function currentTrackId(document: AudioDocument, id: string): string {
  const changes = changesWithSound.get(document);
  return changes ? `${id}:${changes}` : id;
}

/** Adds an effect to the first empty slot of the active file's rack. Returns false if it is full. */
export function addEffectToRack(app: App, effect: string, values?: EffectValues): boolean {
  const document = activeAudioDocument(app);
  if (!document || !getEffect(effect)) return false;
  const rack = getRack(document);
  const emptyIndex = rack.slots.indexOf(null);
  if (emptyIndex < 0) {
    app.notify('The rack is full. Remove an effect first.', { error: true });
    return false;
  }
  setRack(app, document, {
    ...rack,
    slots: setRackSlot(rack.slots, emptyIndex, createRackSlot(effect, values)),
  });
  return true;
}
