import type { AudioDocument } from '../audio/audio-document';
import { SampleChannel } from '../audio/samples';
import type { App } from '../core/app';
import type { AppDocument, PlaybackGraph } from '../core/documents/document';
import type { MixClip, MixGraph } from '../engine/mix/graph';
import { sourceKey } from '../engine/mix/sources';
import { filterFileGraph } from './spectral/band-filter';

/** What features add to the graph of a file before it plays, such as its Effects Rack. */
export const fileGraphHooks = new Set<(graph: MixGraph, document: AudioDocument) => void>();

/** What each file was last heard as, and that as text. */
const lastGraphs = new WeakMap<AppDocument, { text: string; playback: PlaybackGraph }>();

/**
 * The graph of a single audio file: one track with one clip over the whole of it. It stays the same object while
 * the audio and its effects do.
 */
export function buildFileGraph(app: App, document: AudioDocument): PlaybackGraph {
  const { channels, sampleRate } = document.state;
  const clip: MixClip = {
    id: 'file',
    source: sourceKey(channels),
    channels: channels.length,
    start: 0,
    offset: 0,
    length: document.length,
    gain: 1,
    fadeIn: 0,
    fadeOut: 0,
  };
  // Effects hear 5.1 as they do when they are applied: before two speakers get it.
  const surround = channels.length === 6;
  const graph: MixGraph = {
    rate: sampleRate,
    ...(surround && { surround }),
    tracks: [
      {
        id: 'file',
        gain: 1,
        pan: 0,
        mute: false,
        solo: false,
        ...(surround && { six: true }),
        clips: document.length > 0 ? [clip] : [],
        fx: [...(app.previewFx ?? [])],
      },
    ],
    // Effects work in stereo, and are folded when they are applied to a mono file. That is how they are to be heard.
    master: { gain: 1, mono: channels.length === 1 },
  };
  for (const hook of fileGraphHooks) hook(graph, document);
  // Of the frequencies that the effects let out, not of those that go in.
  filterFileGraph(app, graph, document);

  const text = JSON.stringify(graph, omitEffectData);
  const last = lastGraphs.get(document);
  if (last?.text === text) return last.playback;
  const playback = { graph, sources: new Map([[sourceKey(channels), channels]]) };
  lastGraphs.set(document, { text, playback });
  return playback;
}

/** Finds the sample at a frame again after an edit that made the file longer or shorter before it. */
export function frameAfterEdit(frame: number, before: PlaybackGraph, after: PlaybackGraph): number {
  const [old, edited] = [before, after].map(({ sources }) => [...sources.values()][0]?.[0]);
  if (!(old instanceof SampleChannel && edited instanceof SampleChannel)) return frame;
  const moved = frame + edited.length - old.length;
  const hasSampleAt = (place: number) => isSameSample(old, frame, edited, place);
  return !hasSampleAt(frame) && hasSampleAt(moved) ? moved : frame;
}

/** Whether two channels have the very same stored sample at these frames. */
function isSameSample(one: SampleChannel, frame: number, other: SampleChannel, otherFrame: number): boolean {
  const [a] = one.slice(frame, frame + 1).pieces;
  const [b] = other.slice(otherFrame, otherFrame + 1).pieces;
  return a !== undefined && a.block === b?.block && a.offset === b.offset;
}

/** An effect's data may hold millions of values. Its id changes with them. */
function omitEffectData(key: string, value: unknown): unknown {
  return key === 'values' ? undefined : value;
}
