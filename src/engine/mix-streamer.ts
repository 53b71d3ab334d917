import { nonEmptyRange } from '../core/frame-range';
import type { MixGraph } from './mix/graph';
import { GraphSender } from './mix/graph-changes';
import { packGraph } from './mix/packed-graph';
import type { PlayPath } from './mix/play-path';
import type { SourceChunk, SourceMap } from './mix/sources';
import type { OutputPort } from './output-port';
import { SourceStreamer } from './source-streamer';

/** The source audio that the mixer buffers around the playhead, in seconds. The more tracks, the less of each. */
const secondsBehind = 1;
const maxSecondsAhead = 4;
const minSecondsAhead = 2;
const totalSecondsAhead = 64;
/** The audio that is sent before the command to play, in seconds. */
const initialSeconds = 0.5;
/** The time for which the mixer keeps the audio of the previous graph, to crossfade. */
const fadeMs = 100;

/** Streams the graph and the source audio around the playhead to the mixer on the audio thread. */
export class MixStreamer {
  graph: MixGraph;
  readonly #output: OutputPort;
  #sources: SourceMap = new Map();
  #sourceStreamer: SourceStreamer;
  #sender = new GraphSender();
  #graphChangedAt = 0;

  constructor(output: OutputPort) {
    this.#output = output;
    this.graph = { rate: output.rate, tracks: [] };
    this.#sourceStreamer = this.#makeSourceStreamer();
  }

  /** Replaces the graph. `position` is the current frame, or null while nothing plays. */
  setGraph(graph: MixGraph, sources: SourceMap, position: number | null): void {
    this.graph = graph;
    this.#sources = sources;
    this.#graphChangedAt = performance.now();
    if (position !== null) this.sendInitialAudio(position);
    this.#sendGraph();
  }

  /** Sends everything again, for the mixer of a new output stream. */
  resend(): void {
    this.#sourceStreamer = this.#makeSourceStreamer();
    this.#sender = new GraphSender();
    this.#sendGraph();
  }

  /** Sends the audio that is needed first for playback from a frame. */
  sendInitialAudio(frame: number): void {
    if (!this.#output.isOpen) return;
    const end = frame + initialSeconds * this.#output.rate;
    this.#sourceStreamer.send(packGraph(this.graph), this.#sources, { start: frame, end });
  }

  /** Sends some audio ahead of the playhead, and drops some behind it. Call it regularly. */
  stream(frame: number, { loop, skip }: PlayPath): void {
    if (!this.#output.isOpen) return;
    const graph = packGraph(this.graph);
    const rate = this.graph.rate ?? this.#output.rate;
    const seconds = Math.min(
      maxSecondsAhead,
      Math.max(minSecondsAhead, totalSecondsAhead / graph.tracks.length),
    );
    const ahead = seconds * rate;
    const jumps = [nonEmptyRange(loop)?.start, nonEmptyRange(skip)?.end];
    const windows = [
      { start: frame - secondsBehind * rate, end: frame + ahead },
      ...jumps.filter((to) => to !== undefined).map((to) => ({ start: to, end: to + ahead })),
    ];
    if (performance.now() - this.#graphChangedAt > fadeMs) this.#sourceStreamer.evict(graph, windows);
    this.#sourceStreamer.stream(graph, this.#sources, windows);
  }

  /** Returns the arrays of dropped audio to the pool. */
  reuse(channels: SourceChunk['channels']): void {
    this.#sourceStreamer.reuse(channels);
  }

  #makeSourceStreamer(): SourceStreamer {
    return new SourceStreamer((command, transfer) => this.#output.post(command, transfer));
  }

  #sendGraph(): void {
    if (!this.#output.isOpen) return;
    const { change, buffers } = this.#sender.diff(this.graph);
    this.#output.post({ type: 'graph', change }, buffers);
  }
}
