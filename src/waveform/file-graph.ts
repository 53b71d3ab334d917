import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import type { MixClip, MixGraph } from '../engine/mix/graph';
import { type SourceChannel, type SourceMap, sourceKey } from '../engine/mix/sources';

export interface PlaybackGraph {
  graph: MixGraph;
  sources: SourceMap;
}

/** The graph of a single audio file: one track with one clip over the whole of it. */
export function buildFileGraph(app: App, document: AppDocument): PlaybackGraph {
  const { channels } = (document as unknown as { state: { channels: readonly SourceChannel[] } }).state;
  const key = sourceKey(channels);
  const clip: MixClip = {
    id: 'file',
    source: key,
    channels: channels.length,
    start: 0,
    offset: 0,
    length: document.length,
    gain: 1,
    fadeIn: 0,
    fadeOut: 0,
  };
  const graph: MixGraph = {
    rate: document.sampleRate,
    tracks: [
      {
        id: 'file',
        gain: 1,
        pan: 0,
        mute: false,
        solo: false,
        clips: document.length > 0 ? [clip] : [],
        fx: app.previewFx ?? [],
      },
    ],
    master: { gain: 1 },
  };
  app.extendFileGraph?.(graph, document);
  for (const hook of app.fileGraphHooks ?? []) hook(graph, document);
  return { graph, sources: new Map([[key, channels]]) };
}

declare module '../core/services' {
  interface AppServices {
    /** Adds the file's Effects Rack to its graph. */
    extendFileGraph?(graph: MixGraph, document: AppDocument): void;
    /** Run on every single-file graph before it plays. */
    fileGraphHooks?: ((graph: MixGraph, document: AppDocument) => void)[];
  }
}
