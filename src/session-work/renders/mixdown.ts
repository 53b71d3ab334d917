import { AudioDocument } from '../../audio/audio-document';
import { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { isCancellation, UserError } from '../../core/command';
import { dbToGain } from '../../core/decibels';
import type { PlaybackGraph } from '../../core/documents/document';
import type { Marker } from '../../core/documents/markers';
import type { MixGraph, MixTrack, PanLaw } from '../../engine/mix/graph';
import { packGraph } from '../../engine/mix/packed-graph';
import { tracksInMix } from '../../engine/mix/routing';
import { silenceThreshold, tailFrames } from '../../engine/mix/tail-length';
import { renderGraph } from '../../engine/offline';
import type { SessionDocument } from '../../session/document';
import { buildSessionGraph } from '../../session/graph/build';
import { clipRenderParts } from '../../session/graph/parts';
import { clipsInRange } from '../../session/queries';
import type { SessionState } from '../../session/records';
import { reportProgress } from '../report-progress';
import { shareEqualChannels } from './share-equal-channels';

export interface SessionRender {
  /** Default: the current one. */
  state?: SessionState;
  start?: number;
  end?: number;
  /** Whether to render the tail of effects after the end. */
  includesTail?: boolean;
  /** Only these clips are audible. */
  clipIds?: ReadonlySet<string> | null;
  /** Only this track and those that feed it, at its own output. */
  trackId?: string | null;
  /** Renders that track without its fader and pan. A 5.1 mix never includes the pan. */
  preFader?: boolean;
  /**
   * Whether the result will be placed on a track. It then leaves out the master, which processes that track, and
   * compensates the pan law.
   */
  forTrack?: boolean;
  /** Shown in the status bar. */
  label?: string;
  signal?: AbortSignal;
  onProgress?(fraction: number): void;
}

/** Renders a session, or a part of it, faster than real time. Returns two channels, or six in 5.1. */
export async function renderSession(
  app: App,
  session: SessionDocument,
  { start = 0, end, includesTail = false, label = 'Rendering', ...options }: SessionRender = {},
): Promise<SampleChannel[]> {
  await session.whenSettled();
  const last = end ?? session.length;
  if (last <= start) throw new UserError('There is nothing to render in that range.');
  const { graph, sources } = graphToRender(app, session, options);
  app.setStatus(`${label}...`);
  const showProgress = reportProgress(app, label, 5);
  const blocks: { at: number; channels: SampleChannel[] }[] = [];
  try {
    await renderGraph(graph, sources, {
      start,
      end: last + (includesTail ? tailFrames(packGraph(graph)) : 0),
      signal: options.signal,
      onProgress(fraction) {
        showProgress(fraction);
        options.onProgress?.(fraction);
      },
      onData(at, mixed) {
        const { channels, unused } = shareEqualChannels(mixed);
        blocks.push({ at, channels });
        return unused;
      },
    });
  } catch (error) {
    app.setStatus(`${label} ${isCancellation(error) ? 'cancelled' : 'failed'}`);
    throw error;
  }
  app.setStatus(`${label} done`);
  blocks.sort((a, b) => a.at - b.at);
  const track = graph.tracks.find(({ id }) => id === options.trackId);
  const mix = blocks[0].channels
    .slice(0, track && !track.six ? 2 : 6)
    .map((_, c) => SampleChannel.empty().concat(...blocks.map(({ channels }) => channels[c])));
  const length = includesTail ? lengthWithTail(mix, last - start) : last - start;
  return mix.map((channel) => channel.slice(0, length));
}

/** The length including the tail until all channels are silent, at least `minLength` frames. */
function lengthWithTail(channels: readonly SampleChannel[], minLength: number): number {
  const ends = channels.map((channel) => {
    const tail = channel.toArray(minLength, channel.length);
    return minLength + tail.findLastIndex((sample) => Math.abs(sample) >= silenceThreshold) + 1;
  });
  return Math.max(...ends);
}

function graphToRender(
  app: App,
  { state: current, pool }: SessionDocument,
  { state = current, clipIds, trackId = null, preFader, forTrack = trackId !== null }: SessionRender,
): PlaybackGraph {
  const panLaw = { mode: app.prefs.get('panLaw'), centerDb: app.prefs.get('panLawDb') };
  const { graph: fullGraph, sources } = buildSessionGraph(state, pool, { clipIds, panLaw });
  const graph = trackId === null ? { ...fullGraph } : soloGraph(fullGraph, trackId, preFader);
  if (forTrack) graph.master = { gain: gainForTrack(graph, panLaw) };
  return { graph, sources };
}

/**
 * Finds the clips in a render. `audible` are those that are not silenced by mutes, by solos or by clips on top of them,
 * and `offline` are the audible ones whose media could not be found.
 */
export function clipsToRender(app: App, session: SessionDocument, options: SessionRender = {}) {
  const { state = session.state, start = 0, end = session.length, clipIds } = options;
  const { tracks } = packGraph(graphToRender(app, session, options).graph);
  const trackIds = new Set(tracks.map(({ id }) => id));
  const clips = clipsInRange(state, start, end, trackIds).filter(({ id }) => !clipIds || clipIds.has(id));
  const inMix = tracksInMix(tracks);
  const audible = clips.filter(({ id, trackId }) => {
    const { parts = [] } = clipRenderParts(state, trackId).get(id) ?? {};
    return inMix.has(trackId) && parts.some(([from, to]) => from < end && to > start);
  });
  return {
    clips,
    audible,
    // Files that were emptied have channels without samples.
    offline: audible.filter(({ sourceId }) => !session.pool.get(sourceId)?.channels.length),
  };
}

/** Solos a track at its own output, even if it is muted. Leaves out the tracks that don't feed it. */
function soloGraph({ tracks, ...graph }: MixGraph, trackId: string, preFader = false): MixGraph {
  const feeding = new Set([trackId]);
  // A breadth-first search: the loop also visits what it adds.
  for (const bus of feeding) {
    for (const { id, output, sends = [] } of tracks) {
      if (output === bus || sends.some(({ target }) => target === bus)) feeding.add(id);
    }
  }
  const soloed: Partial<MixTrack> = {
    output: undefined,
    sends: undefined,
    mute: false,
    solo: true,
    // In a 5.1 mix, this feeds a stereo track to the front left and right channels.
    surround: undefined,
    monoIn: false,
    ...(preFader && { gain: 1, volumeEnv: undefined, pan: 0, panEnv: undefined }),
  };
  const changes = ({ id }: MixTrack): Partial<MixTrack> => {
    if (id === trackId) return soloed;
    // The pan of a track depends on its output, so the other buses stay.
    return feeding.has(id) ? { solo: false } : { solo: false, fx: [] };
  };
  const kept = tracks.filter(({ id, bus }) => bus || feeding.has(id));
  return { ...graph, tracks: kept.map((track) => ({ ...track, ...changes(track) })) };
}

/** The gain that compensates the pan law for a centred track. */
function gainForTrack({ surround }: MixGraph, { mode, centerDb }: PanLaw): number {
  return mode === 'equalPower' && !surround ? dbToGain(-centerDb) : 1;
}

/** Creates the audio document for a mixdown. The caller adds it to the App. */
export function createMixdownDocument(
  app: App,
  session: SessionDocument,
  channels: readonly SampleChannel[],
  baseName: string,
  markers: readonly Marker[] = [],
): AudioDocument {
  const { id: sessionId, name, sampleRate, source } = session;
  const path = source.type === 'ombrix' ? (source.path ?? null) : null;
  return new AudioDocument({
    name: app.uniqueName(baseName, '.wav'),
    sampleRate,
    channels,
    markers,
    info: { bitDepth: 32, format: 'wav' },
    origin: { sessionId, name, path },
  });
}
