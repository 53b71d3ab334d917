import type { ChainData, ChainEntry } from './chain';
import type { MixGraph } from './graph';
import { type ClipGroup, effectsOf, type PackedGraph, type PackedTrack, packGraph } from './packed-graph';

/** A changed track. Absent clips are unchanged. */
interface TrackChange extends Omit<PackedTrack, 'clips'> {
  readonly clips?: readonly ClipGroup[];
}

/** The difference from the previous graph. Unchanged tracks are only listed by id. */
export interface GraphChange extends Omit<PackedGraph, 'tracks'> {
  readonly tracks: readonly (TrackChange | string)[];
}

/**
 * Sends successive graphs to another thread as differences, since large messages can interrupt the sound: a moved fader
 * sends one track without its clips, and tables of effects are sent once.
 */
export class GraphSender {
  #tracks: ReadonlyMap<string, PackedTrack> = new Map();
  #tables: ReadonlySet<string> = new Set();

  /** Returns the difference from the previous graph, and the buffers to transfer with it. */
  diff(graph: MixGraph): { change: GraphChange; buffers: ArrayBuffer[] } {
    const packed = packGraph(graph);
    const sentTracks = this.#tracks;
    const sentTables = this.#tables;
    const buffers: ArrayBuffer[] = [];
    this.#tracks = new Map(packed.tracks.map((track) => [track.id, track]));
    this.#tables = new Set(tablesOf(packed).map(([name]) => name));

    // Copied and transferred, since cloning a long array would block the audio thread.
    const copyForTransfer = <Values extends Float32Array | Float64Array>(values: Values): Values => {
      const copy = values.slice() as Values;
      buffers.push(copy.buffer as ArrayBuffer);
      return copy;
    };
    const packTable = (entry: ChainEntry, table: ChainData): ChainData => ({
      ...table,
      values: sentTables.has(tableKey(entry, table)) ? alreadySent : copyForTransfer(table.values),
    });
    const packClips = (group: ClipGroup): ClipGroup => {
      const { rows } = group.clips;
      return rows.length < minTransferredRows
        ? group
        : { ...group, clips: { ...group.clips, rows: copyForTransfer(rows) } };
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
    return { change, buffers };
  }
}

/** Restores graphs from their differences. Unchanged parts are the same objects as before. */
export class GraphReceiver {
  #tracks: ReadonlyMap<string, PackedTrack> = new Map();
  #tables: ReadonlyMap<string, Float32Array> = new Map();

  apply(change: GraphChange): PackedGraph {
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

const alreadySent = new Float32Array(0);

/** The length from which on transferring a clip table is faster than cloning it. */
const minTransferredRows = 10_000;

function tablesOf(graph: PackedGraph): [name: string, table: ChainData][] {
  return effectsOf(graph).flatMap((entry) =>
    (entry.data ?? []).map((table): [string, ChainData] => [tableKey(entry, table), table]),
  );
}

function tableKey({ key }: ChainEntry, { slot, id }: ChainData): string {
  return `${key} ${slot} ${id}`;
}
