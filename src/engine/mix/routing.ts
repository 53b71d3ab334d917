import type { MixGraph, MixTrack } from './graph';

/** Which track feeds which, in what order they are mixed, and which of them are heard. */
export interface Routing {
  /** Plain tracks as the graph lists them, then the buses, each before the buses that it feeds. */
  order: readonly MixTrack[];
  /** The bus a track's output goes to, or null for the master. */
  outputOf(track: MixTrack): MixTrack | null;
  isAudible(track: MixTrack): boolean;
}

export function routeGraph({ tracks }: MixGraph): Routing {
  const buses = new Map(tracks.filter((track) => track.bus).map((bus) => [bus.id, bus]));
  const busFor = (track: MixTrack, id?: string) =>
    id === undefined || id === track.id ? null : (buses.get(id) ?? null);
  const outputOf = (track: MixTrack) => busFor(track, track.output);
  const fedBy = new Map(
    tracks.map((track) => {
      const targets = [outputOf(track), ...(track.sends ?? []).map((send) => busFor(track, send.target))];
      return [track, new Set(targets.filter((bus) => bus !== null))];
    }),
  );

  const audible = audibleTracks(tracks, fedBy);
  return {
    order: [...tracks.filter((track) => !track.bus), ...inFeedingOrder([...buses.values()], fedBy)],
    outputOf,
    isAudible: (track) => audible.has(track),
  };
}

/** Buses that feed others come first. In a ring of buses, the one listed first does. */
function inFeedingOrder(buses: readonly MixTrack[], fedBy: Map<MixTrack, Set<MixTrack>>): MixTrack[] {
  const depths = new Map<MixTrack, number>();
  const depthOf = (bus: MixTrack): number => {
    const known = depths.get(bus);
    if (known !== undefined) return known;
    depths.set(bus, 0);
    const depth = Math.max(0, ...[...fedBy.get(bus)!].map((next) => 1 + depthOf(next)));
    depths.set(bus, depth);
    return depth;
  };
  return buses.toSorted((a, b) => depthOf(b) - depthOf(a));
}

/** Mute silences a track; once one is soloed, so does having no soloed track before or behind it. */
function audibleTracks(
  tracks: readonly MixTrack[],
  fedBy: Map<MixTrack, Set<MixTrack>>,
): ReadonlySet<MixTrack> {
  const soloing = tracks.some((track) => track.solo && !track.soloSafe);
  const heard = new Set(soloing ? [] : tracks);
  for (const track of tracks) {
    const reached = reachedFrom(track, fedBy);
    if (track.solo || track.soloSafe) heard.add(track);
    if (track.solo) for (const bus of reached) heard.add(bus);
    if ([...reached].some((bus) => bus.solo)) heard.add(track);
  }
  for (const track of tracks) if (track.mute) heard.delete(track);
  return heard;
}

/** The buses that a track's sound passes through. */
function reachedFrom(track: MixTrack, fedBy: Map<MixTrack, Set<MixTrack>>): Set<MixTrack> {
  const reached = new Set<MixTrack>();
  const pending = [track];
  for (const at of pending) {
    for (const bus of fedBy.get(at)!) {
      if (reached.has(bus)) continue;
      reached.add(bus);
      pending.push(bus);
    }
  }
  return reached;
}
