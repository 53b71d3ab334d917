import type { AudioDocument } from '../audio/audio-document';
import { SampleChannel } from '../audio/samples';
import type { App } from '../core/app';
import type { AppDocument, PlaybackGraph } from '../core/documents/document';
import type { MixClip, MixGraph } from '../engine/mix/graph';
import { sourceKey } from '../engine/mix/sources';
import { filterFileGraph } from './spectral/band-filter';

/**
 * Called with the playback graph of a file before it plays. Features add their effects here, such as the Effects Rack.
 */
export const fileGraphHooks = new Set<(graph: MixGraph, document: AudioDocument) => void>();

/** The last playback graph of each file. `text` is the graph in JSON, to find out whether a new one differs. */
const lastGraphs = new WeakMap<AppDocument, { text: string; playback: PlaybackGraph }>();

/**
 * Builds the playback graph of an audio file: one track with one clip that spans the file. Returns the same object
 * until the audio or its effects change.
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
  // Effects get all six channels of 5.1, before the downmix to stereo, as when they are applied to the file.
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
    // Effects get mono files as stereo, and their output is downmixed, as when they are applied to the file.
    master: { gain: 1, mono: channels.length === 1 },
  };
  for (const hook of fileGraphHooks) hook(graph, document);
  // Last in the chain, so that it filters the output of the effects.
  filterFileGraph(app, graph, document);

  const text = JSON.stringify(graph, omitEffectData);
  const last = lastGraphs.get(document);
  if (last?.text === text) return last.playback;
  const playback = { graph, sources: new Map([[sourceKey(channels), channels]]) };
  lastGraphs.set(document, { text, playback });
  return playback;
}

/**
 * Maps a playback position across an edit. If the edit changed the length before it, the position moves with its
 * sample.
 */
export function frameAfterEdit(frame: number, before: PlaybackGraph, after: PlaybackGraph): number {
  const [old, edited] = [before, after].map(({ sources }) => [...sources.values()][0]?.[0]);
  if (!(old instanceof SampleChannel && edited instanceof SampleChannel)) return frame;
  const moved = frame + edited.length - old.length;
  const hasSampleAt = (place: number) => isSameSample(old, frame, edited, place);
  return !hasSampleAt(frame) && hasSampleAt(moved) ? moved : frame;
}

/** Whether both frames refer to the same sample of the same stored block. */
function isSameSample(one: SampleChannel, frame: number, other: SampleChannel, otherFrame: number): boolean {
  const [a] = one.slice(frame, frame + 1).pieces;
  const [b] = other.slice(otherFrame, otherFrame + 1).pieces;
  return a !== undefined && a.block === b?.block && a.offset === b.offset;
}

/** A replacer for `JSON.stringify`. The data of an effect may hold millions of values, and its id changes with them. */
function omitEffectData(key: string, value: unknown): unknown {
  return key === 'values' ? undefined : value;
}
