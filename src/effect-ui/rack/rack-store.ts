import { type AudioDocument, activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { EffectValues } from '../../effects/params';
import {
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

/** Racks last as long as their documents and are never saved with them. */
const racks = new WeakMap<AudioDocument, EffectsRack>();

/** How often each file's rack has changed together with its sound. */
const changesWithSound = new WeakMap<AudioDocument, number>();

export function getRack(document: AudioDocument): EffectsRack {
  const rack = racks.get(document) ?? createRack();
  racks.set(document, rack);
  return rack;
}

/** Whether the file sounds other than it is. */
export function playsThroughRack(document: AudioDocument): boolean {
  return rackIsActive(racks.get(document));
}

export function setRack(app: App, document: AudioDocument, rack: EffectsRack): void {
  racks.set(document, rack);
  if (document === app.active) app.syncGraph();
  app.emit('rack', document);
}

/**
 * Changes the rack together with the sound, as applying it does. The new sound never passes the old rack: both are a
 * track of their own, to which the one that plays fades over.
 */
export function changeRackWithSound(app: App, document: AudioDocument, rack: EffectsRack): void {
  changesWithSound.set(document, (changesWithSound.get(document) ?? 0) + 1);
  setRack(app, document, rack);
}

/** Has the file in a graph heard through its rack. */
export function addDocumentRackToGraph(graph: MixGraph, document: AudioDocument): void {
  addRackToGraph(graph, racks.get(document), document);
  for (const track of graph.tracks) track.id = currentTrackId(document, track.id);
}

/** What a track of the file's graph is called now. */
export function currentTrackId(document: AudioDocument, id: string): string {
  const changes = changesWithSound.get(document);
  return changes ? `${id}:${changes}` : id;
}

/** Puts an effect into the first empty slot of the active file's rack. False when there is none. */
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
