import type { MixClip, MixGraph } from '../engine/mix/graph';
import { type SourceChannel, type SourceMap, sourceKey } from '../engine/mix/sources';
import type { App } from './app';
import type { AppDocument } from './document';

export interface PlaybackGraph {
  graph: MixGraph;
  sources: SourceMap;
}

/** The graph of a single audio file: one track that plays the whole of it. */
export function buildFileGraph(app: App, document: AppDocument): PlaybackGraph {
  const { channels } = (document as unknown as { state: { channels: readonly SourceChannel[] } }).state;
  const parts = heardParts(channels);
  const clips = parts.map(
    (part, i): MixClip => ({
      id: `file ${i}`,
      source: sourceKey(part),
      channels: part.length,
      start: 0,
      offset: 0,
      length: document.length,
      gain: i === 0 ? 1 : Math.SQRT1_2,
      fadeIn: 0,
      fadeOut: 0,
    }),
  );
  const graph: MixGraph = {
    rate: document.sampleRate,
    tracks: [
      {
        id: 'file',
        gain: 1,
        pan: 0,
        mute: false,
        solo: false,
        clips: document.length > 0 ? clips : [],
        fx: app.previewFx ?? [],
      },
    ],
    master: { gain: 1 },
  };
  app.extendFileGraph?.(graph, document);
  for (const hook of app.fileGraphHooks ?? []) hook(graph, document);
  return { graph, sources: new Map(parts.map((part) => [sourceKey(part), part])) };
}

/**
 * A file's channels as mono and stereo parts. The output is stereo: of 5.1, the centre is heard on both sides and
 * the surrounds each on their own, while low effects are left out. Further channels of other files are in the middle.
 */
function heardParts(channels: readonly SourceChannel[]): readonly (readonly SourceChannel[])[] {
  if (channels.length <= 2) return [channels];
  const front = channels.slice(0, 2);
  if (channels.length === 6) return [front, [channels[2]], channels.slice(4)];
  return [front, ...channels.slice(2).map((channel) => [channel])];
}

declare module './services' {
  interface AppServices {
    /** Adds the file's Effects Rack to its graph. */
    extendFileGraph?(graph: MixGraph, document: AppDocument): void;
    /** Run on every single-file graph before it plays. */
    fileGraphHooks?: ((graph: MixGraph, document: AppDocument) => void)[];
  }
}
