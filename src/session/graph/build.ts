import type { SampleChannel } from '../../audio/samples';
import type { PlaybackGraph } from '../../core/documents/document';
import { WeakMemo } from '../../core/weak-memo';
import { chainCacheKey } from '../../effects/rack/rack-chain';
import type { MixGraph, MixMaster, MixSend, MixTrack, PanLaw } from '../../engine/mix/graph';
import { type SourceMap, sourceKey } from '../../engine/mix/sources';
import { surroundDefaults } from '../../engine/mix/surround';
import type { Pool } from '../pool';
import type { SessionState, Track, TrackParameter } from '../records';
import type { ParameterOverrides } from '../track-controls';
import { equalizerChain, trackChainEntries } from './chains';
import { clickTrack } from './click-track';
import { type ClipContext, clipsOf } from './clips';
import { dbEnvelopeToGain, dbToGain, panEnvelopeToUnit } from './levels';

export interface SessionGraphOptions {
  /** Only these clips are audible. The others still cover those below them. */
  clipIds?: ReadonlySet<string> | null;
  overrides?: ParameterOverrides;
  /** One bar of clicks. Absent: the metronome is off. */
  metronome?: readonly SampleChannel[] | null;
  /** The end of the clicks, in frames. */
  metronomeEnd?: number;
  panLaw?: PanLaw | null;
}

/**
 * The mix of a session. All parts that have not changed since an earlier call are the same objects: moving a fader
 * makes one new track with the same clips and effects, and editing a clip leaves all other tracks as they are.
 */
export function buildSessionGraph(
  state: SessionState,
  pool: Pool,
  { clipIds = null, overrides, metronome, metronomeEnd = 0, panLaw }: SessionGraphOptions = {},
): PlaybackGraph {
  const surround = state.master.channels === 6;
  const sources: SourceMap = new Map();
  for (const { channels } of pool.values()) {
    if (channels[0]?.length) sources.set(sourceKey(channels), channels);
  }
  const buses = new Set(state.tracks.filter(({ type }) => type === 'bus').map(({ id }) => id));
  const mix: MixContext = { state, pool, surround, buses, busNames: [...buses].join(), clipIds, overrides };
  const tracks = state.tracks.map((track) => trackOf(track, mix));
  if (metronome?.[0]?.length && state.metronome) {
    sources.set(sourceKey(metronome), metronome);
    tracks.push(clickTrack(metronome, state, metronomeEnd));
  }
  const graph: MixGraph = {
    rate: state.sampleRate,
    tracks,
    master: masterOf(state.master, mix),
    playsTail: true,
  };
  if (surround) graph.surround = true;
  if (panLaw?.mode === 'equalPower') graph.panLaw = panLaw;
  return reuseGraph(pool, { graph, sources });
}

interface MixContext extends ClipContext {
  readonly surround: boolean;
  readonly buses: ReadonlySet<string>;
  readonly busNames: string;
  readonly overrides?: ParameterOverrides;
}

const tracks = new WeakMemo<Track, MixTrack>();
const masters = new WeakMemo<Track, MixMaster>();

function trackOf(track: Track, mix: MixContext): MixTrack {
  const { state, surround, buses, busNames, overrides } = mix;
  const { volume, pan } = overrides?.get(track.id) ?? {};
  const clips = clipsOf(track, mix);
  const inputs = [clips, volume, pan, surround, busNames, state.sampleRate, chainCacheKey()];
  return tracks.get(track, inputs, () => {
    const volumeLane = laneOf(track, 'volume', volume);
    const panLane = laneOf(track, 'pan', pan);
    const six = surround && track.channels === 6;
    const context = { rate: state.sampleRate, channels: six ? 6 : 2 };
    const chain = trackChainEntries(track, context);
    const mixTrack: MixTrack = {
      id: track.id,
      gain: volumeLane ? 1 : dbToGain(volume ?? track.volume),
      pan: panLane ? 0 : (pan ?? track.pan) / 100,
      mute: track.mute,
      solo: track.solo,
      ...chain,
      fx: [...chain.fx!, ...equalizerChain(track, context)],
      clips,
    };
    if (track.invert) mixTrack.invert = true;
    if (six) mixTrack.six = true;
    else if (surround) {
      mixTrack.surround = track.surround ?? surroundDefaults;
      if (track.channels === 1) mixTrack.monoIn = true;
    }
    if (volumeLane) mixTrack.volumeEnv = dbEnvelopeToGain(volumeLane);
    if (panLane) mixTrack.panEnv = panEnvelopeToUnit(panLane);
    if (track.type === 'bus') {
      mixTrack.bus = true;
      if (track.channels === 1) mixTrack.mono = true;
    }
    return Object.assign(mixTrack, routingOf(track, buses));
  });
}

/** The buses that a track feeds: by its output, if that isn't the master, and by its sends. */
function routingOf(track: Track, buses: ReadonlySet<string>): Pick<MixTrack, 'output' | 'sends'> {
  const isBus = (id: string | null): id is string => id !== null && id !== track.id && buses.has(id);
  const routing: Pick<MixTrack, 'output' | 'sends'> = {};
  if (isBus(track.output)) routing.output = track.output;
  const sends = track.sends.flatMap(({ on, target, level, pan, pre }): MixSend[] =>
    on && isBus(target) ? [{ target, gain: dbToGain(level), pan: pan / 100, pre }] : [],
  );
  if (sends.length > 0) routing.sends = sends;
  return routing;
}

function masterOf(master: Track, { state, surround, overrides }: MixContext): MixMaster {
  const { volume } = overrides?.get(master.id) ?? {};
  return masters.get(master, [volume, state.sampleRate, chainCacheKey()], () => {
    const lane = laneOf(master, 'volume', volume);
    const context = { rate: state.sampleRate, channels: surround ? 6 : 2 };
    const chain = trackChainEntries(master, context);
    const mixMaster: MixMaster = {
      gain: lane ? 1 : dbToGain(volume ?? master.volume),
      ...chain,
      fx: [...chain.fx!, ...equalizerChain(master, context)],
    };
    if (master.invert) mixMaster.invert = true;
    if (lane) mixMaster.volumeEnv = dbEnvelopeToGain(lane);
    if (master.channels === 1) mixMaster.mono = true;
    return mixMaster;
  });
}

/** The automation of a parameter. Null: there is none, or a control overrides it. */
function laneOf({ mode, automation }: Track, param: TrackParameter, override?: number) {
  const lane = automation[param];
  return mode !== 'off' && override === undefined && lane.length > 0 ? lane : null;
}

const lastGraphs = new WeakMap<Pool, PlaybackGraph>();

/** Returns the last graph if nothing has changed, so that the engine has nothing to update. */
function reuseGraph(pool: Pool, playback: PlaybackGraph): PlaybackGraph {
  const last = lastGraphs.get(pool);
  if (
    last &&
    isSameGraph(last.graph, playback.graph) &&
    isSameList(last.sources.keys(), playback.sources.keys())
  ) {
    return last;
  }
  lastGraphs.set(pool, playback);
  return playback;
}

function isSameGraph(one: MixGraph, other: MixGraph): boolean {
  const facts = ({ master, rate, surround, panLaw }: MixGraph) => [
    master,
    rate,
    surround,
    panLaw?.mode,
    panLaw?.centerDb,
  ];
  return isSameList(facts(one), facts(other)) && isSameList(one.tracks, other.tracks);
}

function isSameList(one: Iterable<unknown>, other: Iterable<unknown>): boolean {
  const [a, b] = [[...one], [...other]];
  return a.length === b.length && a.every((entry, index) => entry === b[index]);
}
