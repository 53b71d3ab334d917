import type { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import type { AppDocument, PlaybackGraph } from '../core/documents/document';
import type { MixClip, MixGraph } from '../engine/mix/graph';
import { sourceKey } from '../engine/mix/sources';

/** What each file was last heard as, and that as text. */
const lastGraphs = new WeakMap<AppDocument, { text: string; playback: PlaybackGraph }>();

/**
 * The graph of a single audio file: one track with one clip over the whole of it. It stays the same object while
 * the audio and its effects do.
 */
export function buildFileGraph(app: App, document: AudioDocument): PlaybackGraph {
  const { channels, sampleRate } = document.state;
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
    rate: sampleRate,
    tracks: [
      {
        id: 'file',
        gain: 1,
        pan: 0,
        mute: false,
        solo: false,
        clips: document.length > 0 ? [clip] : [],
        fx: [...(app.previewFx ?? [])],
        six: channels.length === 6,
      },
    ],
    // Two speakers play the centre and the surrounds, too.
    surround: channels.length === 6,
    master: { gain: 1 },
  };
  app.extendFileGraph?.(graph, document);
  for (const hook of app.fileGraphHooks ?? []) hook(graph, document);

  const text = JSON.stringify(graph, withoutValues);
  const last = lastGraphs.get(document);
  if (last?.text === text) return last.playback;
  const playback = { graph, sources: new Map([[key, channels]]) };
  lastGraphs.set(document, { text, playback });
  return playback;
}

/** An effect's data may hold millions of values. Its id changes with them. */
function withoutValues(key: string, value: unknown): unknown {
  return key === 'values' ? undefined : value;
}

declare module '../core/services' {
  interface AppServices {
    /** Adds the file's Effects Rack to its graph. */
    extendFileGraph?(graph: MixGraph, document: AudioDocument): void;
    /** Run on every single-file graph before it plays. */
    fileGraphHooks?: ((graph: MixGraph, document: AppDocument) => void)[];
  }
}
