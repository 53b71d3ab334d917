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
import { tellProgress } from '../tell-progress';
import { keepMix } from './keep-mix';

export interface SessionRender {
  /** Default: the current one. */
  state?: SessionState;
  start?: number;
  end?: number;
  /** Goes on behind the end for as long as effects ring. */
  ringsOut?: boolean;
  /** Only these are heard. */
  clipIds?: ReadonlySet<string> | null;
  /** Only this track with all that feeds it, at its own output. */
  trackId?: string | null;
  /** Renders that track without its fader and pan. A 5.1 mix never includes the pan. */
  preFader?: boolean;
  /**
   * The result goes back onto a track: it passes the master then, so it does not now, and at 0 dB in the centre it
   * sounds as it did.
   */
  forTrack?: boolean;
  /** Shown in the status bar. */
  label?: string;
  signal?: AbortSignal;
  onProgress?(fraction: number): void;
}

/** Mixes a session, or a part of it, faster than it plays: two channels, or six in 5.1. */
export async function renderSession(
  app: App,
  session: SessionDocument,
  { start = 0, end, ringsOut = false, label = 'Rendering', ...options }: SessionRender = {},
): Promise<SampleChannel[]> {
  await session.whenSettled();
  const last = end ?? session.length;
  if (last <= start) throw new UserError('There is nothing to render in that range.');
  const { graph, sources } = graphToRender(app, session, options);
  app.setStatus(`${label}...`);
  const tell = tellProgress(app, label, 5);
  const blocks: { at: number; channels: SampleChannel[] }[] = [];
  try {
    await renderGraph(graph, sources, {
      start,
      end: last + (ringsOut ? tailFrames(packGraph(graph)) : 0),
      signal: options.signal,
      onProgress(fraction) {
        tell(fraction);
        options.onProgress?.(fraction);
      },
      onData(at, mixed) {
        const { channels, unused } = keepMix(mixed);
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
  const length = ringsOut ? soundingLength(mix, last - start) : last - start;
  return mix.map((channel) => channel.slice(0, length));
}

/** Where channels fall silent, at `least` frames or behind them. */
function soundingLength(channels: readonly SampleChannel[], least: number): number {
  const ends = channels.map((channel) => {
    const ringing = channel.toArray(least, channel.length);
    return least + ringing.findLastIndex((sample) => Math.abs(sample) >= silenceThreshold) + 1;
  });
  return Math.max(...ends);
}

function graphToRender(
  app: App,
  { state: current, pool }: SessionDocument,
  { state = current, clipIds, trackId = null, preFader, forTrack = trackId !== null }: SessionRender,
): PlaybackGraph {
  const panLaw = { mode: app.prefs.get('panLaw'), centerDb: app.prefs.get('panLawDb') };
  const { graph: whole, sources } = buildSessionGraph(state, pool, { clipIds, panLaw });
  const graph = trackId === null ? { ...whole } : soloGraph(whole, trackId, preFader);
  if (forTrack) graph.master = { gain: gainForTrack(graph, panLaw) };
  return { graph, sources };
}

/**
 * The clips that a render takes in; which of them are heard in it, as far as mutes and solos go; and which of these are
 * silent all the same, since their media is offline.
 */
export function clipsToRender(app: App, session: SessionDocument, options: SessionRender = {}) {
  const { state = session.state, start = 0, end = session.length, clipIds } = options;
  const { tracks } = packGraph(graphToRender(app, session, options).graph);
  const taken = new Set(tracks.map(({ id }) => id));
  const clips = clipsInRange(state, start, end, taken).filter(({ id }) => !clipIds || clipIds.has(id));
  const reaching = tracksInMix(tracks);
  const heard = clips.filter(({ id, trackId }) => {
    const { parts = [] } = clipRenderParts(state, trackId).get(id) ?? {};
    return reaching.has(trackId) && parts.some(([from, to]) => from < end && to > start);
  });
  return { clips, heard, offline: heard.filter(({ sourceId }) => session.sourceLength(sourceId) === 0) };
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

/** What makes up for the level that a track in the centre has under the pan law. */
function gainForTrack({ surround }: MixGraph, { mode, centerDb }: PanLaw): number {
  return mode === 'equalPower' && !surround ? dbToGain(-centerDb) : 1;
}

/** The audio file that a mixdown becomes. The caller adds it to the App. */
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
