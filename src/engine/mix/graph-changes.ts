import type { ChainData, ChainEntry } from './chain';
import type { MixGraph } from './graph';
import { type ClipGroup, effectsOf, type PackedGraph, type PackedTrack, packGraph } from './packed-graph';

/** A track that has changed. Without clips, it keeps those that it had. */
interface TrackChange extends Omit<PackedTrack, 'clips'> {
  readonly clips?: readonly ClipGroup[];
}

/** How a graph differs from the one before it. A track that has not changed is only its id. */
export interface GraphChange extends Omit<PackedGraph, 'tracks'> {
  readonly tracks: readonly (TrackChange | string)[];
}

/**
 * Tells another thread of one graph after the other. Every message there costs time that sound needs, so a moved fader
 * is one track without its clips, and the tables of effects cross once.
 */
export class GraphSender {
  #tracks: ReadonlyMap<string, PackedTrack> = new Map();
  #tables: ReadonlySet<string> = new Set();

  /** What to tell, and the tables that move with it. */
  follow(graph: MixGraph): { change: GraphChange; moving: ArrayBuffer[] } {
    const packed = packGraph(graph);
    const sentTracks = this.#tracks;
    const sentTables = this.#tables;
    const moving: ArrayBuffer[] = [];
    this.#tracks = new Map(packed.tracks.map((track) => [track.id, track]));
    this.#tables = new Set(tablesOf(packed).map(([name]) => name));

    // Copied here, since the audio thread would hold up the sound while it takes in a long array.
    const move = <Values extends Float32Array | Float64Array>(values: Values): Values => {
      const copy = values.slice() as Values;
      moving.push(copy.buffer as ArrayBuffer);
      return copy;
    };
    const packTable = (entry: ChainEntry, table: ChainData): ChainData => ({
      ...table,
      values: sentTables.has(nameOf(entry, table)) ? nothing : move(table.values),
    });
    const packClips = (group: ClipGroup): ClipGroup => {
      const { rows } = group.clips;
      return rows.length < longRows ? group : { ...group, clips: { ...group.clips, rows: move(rows) } };
    };
    const packTables = <Host extends { fx?: ChainEntry[] }>(host: Host): Host => {
      if (!host.fx?.some(({ data }) => data)) return host;
      const packEntry = (entry: ChainEntry) => ({
        ...entry,
        data: entry.data?.map((table) => packTable(entry, table)),
      });
      return { ...host, fx: host.fx.map(packEntry) };
    };
    const change: GraphChange = {
      ...packed,
      master: packTables(packed.master),
      tracks: packed.tracks.map((track) => {
        const sent = sentTracks.get(track.id);
        if (sent === track) return track.id;
        const clips =
          sent?.clips === track.clips ? undefined : track.clips.map((group) => packTables(packClips(group)));
        return { ...packTables(track), clips };
      }),
    };
    return { change, moving };
  }
}

/** Puts graphs together again. What has not changed is the same object as before. */
export class GraphReceiver {
  #tracks: ReadonlyMap<string, PackedTrack> = new Map();
  #tables: ReadonlyMap<string, Float32Array> = new Map();

  follow(change: GraphChange): PackedGraph {
    const tracks = change.tracks.map((track): PackedTrack => {
      if (typeof track === 'string') return this.#tracks.get(track)!;
      return { ...track, clips: track.clips ?? this.#tracks.get(track.id)!.clips };
    });
    const graph = { ...change, tracks };
    for (const [name, table] of tablesOf(graph)) {
      if (table.values.length === 0) table.values = this.#tables.get(name) ?? table.values;
    }
    this.#tracks = new Map(tracks.map((track) => [track.id, track]));
    this.#tables = new Map(tablesOf(graph).map(([name, { values }]) => [name, values]));
    return graph;
  }
}

const nothing = new Float32Array(0);

/** From so many numbers on it pays to move a table of clips. */
const longRows = 10_000;

function tablesOf(graph: PackedGraph): [name: string, table: ChainData][] {
  return effectsOf(graph).flatMap((entry) =>
    (entry.data ?? []).map((table): [string, ChainData] => [nameOf(entry, table), table]),
  );
}

function nameOf({ key }: ChainEntry, { slot, id }: ChainData): string {
  return `${key} ${slot} ${id}`;
}
