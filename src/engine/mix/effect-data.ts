import type { ChainData, ChainEntry } from './chain';
import type { ChainHost, MixGraph } from './graph';

/** Every effect of a graph: of its master, tracks and clips. */
export function effectsOf({ master = {}, tracks }: MixGraph): ChainEntry[] {
  const hosts: ChainHost[] = [master, ...tracks, ...tracks.flatMap((track) => track.clips)];
  return hosts.flatMap((host) => host.fx ?? []);
}

/**
 * Keeps the data of effects from crossing to the audio thread more than once: an impulse response has millions
 * of values, and every move of a fader is a new graph. The sender packs graphs, the receiver unpacks them.
 */
export class GraphPacker {
  #sent = new Set<string>();

  /** The graph without the values that went out with the one before. */
  pack(graph: MixGraph): MixGraph {
    const sent = this.#sent;
    this.#sent = new Set(
      effectsOf(graph).flatMap((entry) => (entry.data ?? []).map((data) => nameOf(entry, data))),
    );
    if (this.#sent.size === 0) return graph;
    const packHost = <Host extends ChainHost>(host: Host): Host => ({ ...host, fx: host.fx?.map(packEntry) });
    const packEntry = (entry: ChainEntry): ChainEntry => ({
      ...entry,
      data: entry.data?.map((data) => (sent.has(nameOf(entry, data)) ? { ...data, values: nothing } : data)),
    });
    return {
      ...graph,
      master: graph.master && packHost(graph.master),
      tracks: graph.tracks.map((track) => ({ ...packHost(track), clips: track.clips.map(packHost) })),
    };
  }
}

export class GraphUnpacker {
  #kept = new Map<string, Float32Array>();

  /** Puts back the values that the graph before it has brought. */
  unpack(graph: MixGraph): void {
    const kept = new Map<string, Float32Array>();
    for (const entry of effectsOf(graph)) {
      for (const data of entry.data ?? []) {
        const name = nameOf(entry, data);
        if (data.values.length === 0) data.values = this.#kept.get(name) ?? data.values;
        kept.set(name, data.values);
      }
    }
    this.#kept = kept;
  }
}

const nothing = new Float32Array(0);

function nameOf({ key }: ChainEntry, { slot, id }: ChainData): string {
  return `${key} ${slot} ${id}`;
}
