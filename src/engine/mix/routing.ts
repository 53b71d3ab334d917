import type { PackedTrack } from './packed-graph';

/** The routing of a graph, by track id. */
export interface Routing {
  /** The order of mixing: plain tracks as listed, then the buses in topological order. */
  readonly order: readonly string[];
  /** The bus that each track's output feeds. Tracks without an entry feed the master. */
  readonly outputs: ReadonlyMap<string, string>;
  readonly audible: ReadonlySet<string>;
  /** Whether a track is audible at a bus that it feeds or, without a bus, at the master. */
  readonly isAudibleAt: (track: string, bus?: string) => boolean;
}

type Tracks = readonly PackedTrack[];
/** The adjacency list: the buses that each track feeds, by its output and its sends. */
type BusesByTrack = ReadonlyMap<string, ReadonlySet<string>>;

export function routeTracks(tracks: Tracks): Routing {
  const buses = new Set(tracks.filter((track) => track.bus).map(({ id }) => id));
  const feedsBus = (track: PackedTrack, id = track.id) => id !== track.id && buses.has(id);
  const outputs = new Map(
    tracks.filter((track) => feedsBus(track, track.output)).map((track) => [track.id, track.output!]),
  );
  const fedBuses = new Map(
    tracks.map((track) => {
      const targets = [track.output, ...(track.sends ?? []).map(({ target }) => target)];
      return [track.id, new Set(targets.filter((id) => id !== undefined && feedsBus(track, id)))] as const;
    }),
  ) as BusesByTrack;
  const plain = tracks.filter((track) => !track.bus).map(({ id }) => id);
  return {
    order: [...plain, ...sortTopologically([...buses], fedBuses)],
    outputs,
    ...applyMuteAndSolo(tracks, fedBuses),
  };
}

/** The tracks that reach the master, by output or send. Tracks that only feed a muted bus don't. */
export function tracksInMix(tracks: Tracks): ReadonlySet<string> {
  const { outputs, isAudibleAt } = routeTracks(tracks);
  // A breadth-first search from the master, which has no id: the loop also visits what it adds.
  const reachingMaster = new Set(['']);
  for (const bus of reachingMaster) {
    for (const { id, sends = [] } of tracks) {
      const feeds = (outputs.get(id) ?? '') === bus || sends.some(({ target }) => target === bus);
      if (feeds && isAudibleAt(id, bus)) reachingMaster.add(id);
    }
  }
  return reachingMaster;
}

/** Whether two lists of tracks have the same routing, however else the tracks differ. */
export function hasSameRouting(tracks: Tracks, others: Tracks): boolean {
  return (
    tracks.length === others.length &&
    tracks.every((track, i) => track === others[i] || routingKey(track) === routingKey(others[i]))
  );
}

function routingKey({ id, bus, output, mute, solo, soloSafe, sends = [] }: PackedTrack): string {
  const targets = sends.map(({ target }) => target);
  return JSON.stringify([id, Boolean(bus), output, Boolean(mute), Boolean(solo), Boolean(soloSafe), targets]);
}

/** Sorts buses topologically. In a cycle, the one listed first comes first. */
function sortTopologically(buses: readonly string[], fedBuses: BusesByTrack): string[] {
  const depths = new Map<string, number>();
  const depthOf = (bus: string): number => {
    const known = depths.get(bus);
    if (known !== undefined) return known;
    depths.set(bus, 0);
    const depth = Math.max(0, ...[...fedBuses.get(bus)!].map((next) => 1 + depthOf(next)));
    depths.set(bus, depth);
    return depth;
  };
  return buses.toSorted((a, b) => depthOf(b) - depthOf(a));
}

/**
 * While any track is soloed, a connection is audible only if a soloed track is upstream or downstream of it. So a
 * soloed reverb plays without the dry signal of the tracks that feed it.
 */
function applyMuteAndSolo(tracks: Tracks, fedBuses: BusesByTrack): Pick<Routing, 'audible' | 'isAudibleAt'> {
  const hasSolo = tracks.some((track) => track.solo && !track.soloSafe);
  const soloed = new Set(tracks.filter((track) => track.solo).map(({ id }) => id));
  /** Soloed tracks and all that they feed. Without solo, all tracks. */
  const downstream = new Set<string>();
  /** Soloed tracks and all that feed them. */
  const upstream = new Set<string>();
  for (const { id, solo, soloSafe } of tracks) {
    const path = [id, ...busesDownstreamOf(id, fedBuses)];
    if (solo) for (const track of path) downstream.add(track);
    if (soloSafe || !hasSolo) downstream.add(id);
    if (path.some((track) => soloed.has(track))) upstream.add(id);
  }
  const isAudible = ({ id, mute }: PackedTrack) => !mute && (downstream.has(id) || upstream.has(id));
  const audible = new Set(tracks.filter(isAudible).map(({ id }) => id));
  const isAudibleAt = (id: string, bus = '') => audible.has(id) && (downstream.has(id) || upstream.has(bus));
  return { audible, isAudibleAt };
}

/** All buses that a track feeds, directly or through others. */
function busesDownstreamOf(track: string, fedBuses: BusesByTrack): Set<string> {
  const reached = new Set<string>();
  const pending = [track];
  for (const current of pending) {
    for (const bus of fedBuses.get(current)!) {
      if (reached.has(bus)) continue;
      reached.add(bus);
      pending.push(bus);
    }
  }
  return reached;
}
