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
  /** Only this track with those that it mixes, at its own output. */
  trackId?: string | null;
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
  const mix = blocks[0].channels.map((_, c) =>
    SampleChannel.empty().concat(...blocks.map(({ channels }) => channels[c])),
  );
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
  { state = current, clipIds, trackId = null, forTrack = trackId !== null }: SessionRender,
): PlaybackGraph {
  const panLaw = { mode: app.prefs.get('panLaw'), centerDb: app.prefs.get('panLawDb') };
  const { graph: whole, sources } = buildSessionGraph(state, pool, { clipIds, panLaw });
  const graph = trackId === null ? { ...whole } : soloGraph(whole, trackId);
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

/** Where tracks go that are heard only through what they send. */
const aside: MixTrack = {
  id: '__aside',
  bus: true,
  mute: true,
  gain: 0,
  pan: 0,
  solo: false,
  fx: [],
  clips: [],
};

/** The track with all that reaches it through outputs and sends, however they are muted or soloed beside others. */
function soloGraph({ tracks, surround, ...graph }: MixGraph, trackId: string): MixGraph {
  const reaching = new Set([trackId]);
  // Those that are found go on to be asked about.
  for (const id of reaching) {
    for (const { id: from, output, sends = [] } of tracks) {
      if (output === id || sends.some(({ target }) => target === id)) reaching.add(from);
    }
  }
  /** In a 5.1 mix, the pan rests. */
  const unpanned = surround ? { pan: 0, panEnv: undefined } : {};
  const kept = tracks
    .filter(({ id }) => reaching.has(id))
    .map((track) => {
      if (track.id === trackId) {
        return { ...track, ...unpanned, output: undefined, mute: false, solo: false };
      }
      const { output = '' } = track;
      return { ...track, solo: false, output: reaching.has(output) ? output : aside.id };
    });
  const six = tracks.find(({ id }) => id === trackId)?.six;
  return { ...graph, tracks: [...kept, aside], surround: surround && six };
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
