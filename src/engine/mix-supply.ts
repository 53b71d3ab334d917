import { filledRange } from '../core/frame-range';
import type { MixGraph } from './mix/graph';
import { GraphSender } from './mix/graph-changes';
import { packGraph } from './mix/packed-graph';
import type { PlayPath } from './mix/play-path';
import type { SourceChunk, SourceMap } from './mix/sources';
import type { OutputPort } from './output-port';
import { SourceFeed } from './source-feed';

/** Source audio that the mixer holds around the playhead, in seconds: less of each where there are many tracks. */
const secondsBehind = 1;
const mostSecondsAhead = 4;
const leastSecondsAhead = 2;
const trackSecondsAhead = 64;
/** What it gets before it is told to play. */
const secondsAtOnce = 0.5;
/** For so long after another graph, the mixer keeps the audio of the one before: it fades over. */
const fadeMs = 100;

/** Supplies the mixer on the audio thread with what plays: the graph, and the audio around the playhead. */
export class MixSupply {
  graph: MixGraph;
  readonly #output: OutputPort;
  #sources: SourceMap = new Map();
  #feed: SourceFeed;
  #sender = new GraphSender();
  #changed = 0;

  constructor(output: OutputPort) {
    this.#output = output;
    this.graph = { rate: output.rate, tracks: [] };
    this.#feed = this.#makeFeed();
  }

  /** Takes another graph. `position` is where it goes on playing, null while nothing plays. */
  take(graph: MixGraph, sources: SourceMap, position: number | null): void {
    this.graph = graph;
    this.#sources = sources;
    this.#changed = performance.now();
    if (position !== null) this.sendAtOnce(position);
    this.#sendGraph();
  }

  /** For the mixer of a new stream, which knows nothing of what the one before it had. */
  startOver(): void {
    this.#feed = this.#makeFeed();
    this.#sender = new GraphSender();
    this.#sendGraph();
  }

  /** Sends the audio that is heard first when playback goes on from a frame. */
  sendAtOnce(frame: number): void {
    if (!this.#output.isOpen) return;
    const end = frame + secondsAtOnce * this.#output.rate;
    this.#feed.send(packGraph(this.graph).tracks, this.#sources, { start: frame, end });
  }

  /** Sends some of the audio that playback comes to, and takes back some that it has left. Call it now and then. */
  stream(frame: number, { loop, skip }: PlayPath): void {
    if (!this.#output.isOpen) return;
    const { tracks } = packGraph(this.graph);
    const rate = this.graph.rate ?? this.#output.rate;
    const seconds = Math.min(
      mostSecondsAhead,
      Math.max(leastSecondsAhead, trackSecondsAhead / tracks.length),
    );
    const ahead = seconds * rate;
    const jumps = [filledRange(loop)?.start, filledRange(skip)?.end];
    const windows = [
      { start: frame - secondsBehind * rate, end: frame + ahead },
      ...jumps.filter((to) => to !== undefined).map((to) => ({ start: to, end: to + ahead })),
    ];
    if (performance.now() - this.#changed > fadeMs) this.#feed.takeBack(tracks, windows);
    this.#feed.supply(tracks, this.#sources, windows);
  }

  /** Takes the arrays of audio that the mixer has done with, to fill them again. */
  reuse(channels: SourceChunk['channels']): void {
    this.#feed.reuse(channels);
  }

  #makeFeed(): SourceFeed {
    return new SourceFeed((command, transfer) => this.#output.post(command, transfer));
  }

  #sendGraph(): void {
    if (!this.#output.isOpen) return;
    const { change, moving } = this.#sender.follow(this.graph);
    this.#output.post({ type: 'graph', change }, moving);
  }
}
