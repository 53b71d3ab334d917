import type { MixGraph } from '../mix/graph';
import { GraphSender } from '../mix/graph-changes';
import { packGraph } from '../mix/packed-graph';
import { copyChunk, type SourceMap, visitChunks } from '../mix/sources';
import type { MixerReport } from './mixer-messages';
import { Player } from './player';

export const rate = 48000;

/** A player without an audio thread, whose clock advances with the rendered blocks. */
export class TestPlayer {
  readonly reports: MixerReport[] = [];
  readonly #sender = new GraphSender();
  #blocks = 0;
  readonly player = new Player({
    rate,
    time: () => (this.#blocks * 128) / rate,
    post: (report) => this.reports.push(report),
  });

  /** Sends a graph as the engine does, with the audio that it plays. */
  set(graph: MixGraph, sources: SourceMap = new Map()): void {
    visitChunks(packGraph(graph), 0, 200_000, (key, index) => {
      const source = sources.get(key);
      if (source) this.player.receive({ type: 'chunk', ...copyChunk(key, source, index) });
    });
    this.player.receive({ type: 'graph', change: structuredClone(this.#sender.diff(graph).change) });
  }

  /** The next samples of both sides. */
  play(frames: number): [left: Float32Array, right: Float32Array] {
    const played = [new Float32Array(frames), new Float32Array(frames)] as [Float32Array, Float32Array];
    for (let at = 0; at < frames; at += 128, this.#blocks++) {
      this.player.render(played.map((samples) => samples.subarray(at, at + 128)));
    }
    return played;
  }
}
