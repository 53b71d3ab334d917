import type { PackedTrack } from './packed-graph';

/** The routing of a graph, by track id. */
export interface Routing {
  /** The order of mixing: plain tracks as listed, then the buses in topological order. */
  readonly order: readonly string[];
  /** The bus that each track's output feeds. Tracks without an entry feed the master. */
  readonly outputs: ReadonlyMap<string, string>;
  readonly audible: ReadonlySet<string>;
  /** Whether a track is heard where it goes: at a bus or, without one, at the master. */
  readonly passes: (track: string, bus?: string) => boolean;
}

type Tracks = readonly PackedTrack[];
/** The adjacency list: the buses that each track feeds, by its output and its sends. */
type Feeding = ReadonlyMap<string, ReadonlySet<string>>;

export function routeTracks(tracks: Tracks): Routing {
  const buses = new Set(tracks.filter((track) => track.bus).map(({ id }) => id));
  const isFed = (track: PackedTrack, id = track.id) => id !== track.id && buses.has(id);
  const outputs = new Map(
    tracks.filter((track) => isFed(track, track.output)).map((track) => [track.id, track.output!]),
  );
  const feeding = new Map(
    tracks.map((track) => {
      const targets = [track.output, ...(track.sends ?? []).map(({ target }) => target)];
      return [track.id, new Set(targets.filter((id) => id !== undefined && isFed(track, id)))] as const;
    }),
  ) as Feeding;
  const plain = tracks.filter((track) => !track.bus).map(({ id }) => id);
  return {
    order: [...plain, ...inFeedingOrder([...buses], feeding)],
    outputs,
    ...audibleTracks(tracks, feeding),
  };
}

/** The tracks that reach the master, by output or send. Tracks that only feed a muted bus don't. */
export function tracksInMix(tracks: Tracks): ReadonlySet<string> {
  const { outputs, audible } = routeTracks(tracks);
  const reaching = new Set([...audible].filter((id) => !outputs.has(id)));
  // A breadth-first search: the loop also visits what it adds.
  for (const bus of reaching) {
    for (const { id, sends = [] } of tracks) {
      const feeds = outputs.get(id) === bus || sends.some(({ target }) => target === bus);
      if (feeds && audible.has(id)) reaching.add(id);
    }
  }
  return reaching;
}

/** Whether two lists of tracks have the same routing, however else the tracks differ. */
export function isRoutedAlike(tracks: Tracks, others: Tracks): boolean {
  return (
    tracks.length === others.length &&
    tracks.every((track, i) => track === others[i] || routingFacts(track) === routingFacts(others[i]))
  );
}

function routingFacts({ id, bus, output, mute, solo, soloSafe, sends = [] }: PackedTrack): string {
  const targets = sends.map(({ target }) => target);
  return JSON.stringify([id, Boolean(bus), output, Boolean(mute), Boolean(solo), Boolean(soloSafe), targets]);
}

/** Sorts buses topologically. In a cycle, the one listed first comes first. */
function inFeedingOrder(buses: readonly string[], feeding: Feeding): string[] {
  const depths = new Map<string, number>();
  const depthOf = (bus: string): number => {
    const known = depths.get(bus);
    if (known !== undefined) return known;
    depths.set(bus, 0);
    const depth = Math.max(0, ...[...feeding.get(bus)!].map((next) => 1 + depthOf(next)));
    depths.set(bus, depth);
    return depth;
  };
  return buses.toSorted((a, b) => depthOf(b) - depthOf(a));
}

/**
 * Applies mute and solo. While any track is soloed, only these are audible: soloed and solo-safe tracks, and all that
 * soloed ones feed or are fed by. Tracks that only feed a soloed bus are not routed anywhere else, so a soloed reverb
 * plays without the dry tracks.
 */
function audibleTracks(tracks: Tracks, feeding: Feeding): Pick<Routing, 'audible' | 'passes'> {
  const soloing = tracks.some((track) => track.solo && !track.soloSafe);
  const soloed = new Set(tracks.filter((track) => track.solo).map(({ id }) => id));
  const whole = new Set(soloing ? [] : tracks.map(({ id }) => id));
  const feeders = new Set<string>();
  for (const { id, solo, soloSafe } of tracks) {
    const reached = reachedFrom(id, feeding);
    if (solo || soloSafe) whole.add(id);
    if (solo) for (const bus of reached) whole.add(bus);
    if ([...reached].some((bus) => soloed.has(bus))) feeders.add(id);
  }
  const audible = new Set([...whole, ...feeders]);
  for (const { id, mute } of tracks) if (mute) audible.delete(id);
  const passes = (id: string, bus = '') =>
    audible.has(id) && (whole.has(id) || soloed.has(bus) || feeders.has(bus));
  return { audible, passes };
}

/** All buses that a track feeds, directly or through others. */
function reachedFrom(track: string, feeding: Feeding): Set<string> {
  const reached = new Set<string>();
  const pending = [track];
  for (const at of pending) {
    for (const bus of feeding.get(at)!) {
      if (reached.has(bus)) continue;
      reached.add(bus);
      pending.push(bus);
    }
  }
  return reached;
}
