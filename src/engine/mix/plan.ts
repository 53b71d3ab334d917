import { Fader } from './fader';
import type { MixClip, MixGraph, MixSend, MixTrack } from './graph';
import { panExponent, panGain } from './pan';
import { clipPatch, outputPatch, type Patch, sendPatch } from './patch';
import { type ChainMaker, type Processor, planEffects } from './processor';
import { routeGraph } from './routing';
import { Sum } from './sum';

/** Peaks since they were last reported, linear. */
export interface Meter {
  left: number;
  right: number;
}

export interface PlanOptions {
  /** Absent: the graph is heard without its effects. */
  makeChain?: ChainMaker | null;
  /** With these, every track is metered, and the unheard ones run for it. Meters of the same id go on. */
  meters?: ReadonlyMap<string, Meter>;
  /** The faders of the plan that plays now. Those of the same id glide from there. */
  faders?: Faders;
}

/** By track id; null is the master. */
export type Faders = ReadonlyMap<string | null, Fader>;

/** A cable from a track to a bus or the master. */
export interface Feed {
  to: Sum;
  patch: Patch;
}

/** A clip piece, complete. `base` and `full` place it in the whole clip, by which the fades run. */
export interface PlannedClip {
  source: string;
  start: number;
  end: number;
  offset: number;
  base: number;
  full: number;
  fadeIn: number;
  fadeInCurve: number;
  fadeOut: number;
  fadeOutCurve: number;
  patch: Patch;
  fader: Fader;
}

/** Clips that sound together: those without effects, or the pieces of one clip, through its one chain. */
export interface ClipGroup {
  clips: PlannedClip[];
  effects: Processor | null;
  start: number;
  /** Where the last clip ends, or its effects have rung out. */
  end: number;
}

export interface PlannedTrack {
  id: string;
  channels: number;
  /** What other tracks feed a bus. */
  input: Sum | null;
  groups: ClipGroup[];
  mono: boolean;
  invert: boolean;
  effects: Processor | null;
  beforeFader: Feed[];
  fader: Fader;
  afterFader: Feed[];
  output: Feed;
  meter: Meter | null;
}

/** A graph made ready to play: who feeds whom, in which order, with all that stays the same worked out. */
export interface MixPlan {
  tracks: PlannedTrack[];
  buses: Sum[];
  master: Sum;
  masterEffects: Processor | null;
  masterFader: Fader;
  masterMono: boolean;
}

export function planMix(graph: MixGraph, { makeChain = null, meters, faders }: PlanOptions = {}): MixPlan {
  const { master = {}, surround = false } = graph;
  const panLaw = panExponent(graph.panLaw);
  const routing = routeGraph(graph);
  const channelsOf = (track: MixTrack) => (surround && track.six ? 6 : 2);
  const masterSum = new Sum(surround ? 6 : 2);
  const buses = new Map(
    graph.tracks.filter((track) => track.bus).map((bus) => [bus.id, new Sum(channelsOf(bus))]),
  );
  const feedBySend = ({ target, gain, pan }: MixSend): Feed => ({
    to: buses.get(target)!,
    patch: sendPatch(gain, pan, panLaw),
  });

  const planTrack = (track: MixTrack): PlannedTrack => {
    const channels = channelsOf(track);
    const heard = routing.isAudible(track);
    const output = buses.get(routing.outputOf(track)?.id ?? '') ?? masterSum;
    const outputChannels = output.channels.length;
    const sends = (heard && channels === 2 && track.sends ? track.sends : []).filter(
      ({ target }) => target !== track.id && buses.has(target),
    );
    return {
      id: track.id,
      channels,
      input: buses.get(track.id) ?? null,
      groups: groupClips(track, channels, panLaw, makeChain),
      mono: Boolean(track.mono) && channels === 2,
      invert: Boolean(track.invert),
      effects: makeChain && planEffects(track, channels, makeChain),
      beforeFader: sends.filter((send) => send.pre).map(feedBySend),
      // A 5.1 destination places the sound itself; there the pan rests.
      fader: new Fader(
        { ...track, panLaw: outputChannels === 2 && channels === 2 ? panLaw : undefined },
        faders?.get(track.id),
      ),
      afterFader: sends.filter((send) => !send.pre).map(feedBySend),
      output: {
        to: heard ? output : new Sum(outputChannels),
        patch: outputPatch(track, channels, outputChannels),
      },
      meter: meters ? (meters.get(track.id) ?? { left: 0, right: 0 }) : null,
    };
  };

  return {
    tracks: routing.order.filter((track) => meters || routing.isAudible(track)).map(planTrack),
    buses: [...buses.values()],
    master: masterSum,
    masterEffects: makeChain && planEffects(master, masterSum.channels.length, makeChain),
    masterFader: new Fader(
      { gain: (master.gain ?? 1) * (master.invert ? -1 : 1), volumeEnv: master.volumeEnv },
      faders?.get(null),
    ),
    masterMono: Boolean(master.mono) && !surround,
  };
}

/** One group for the clips without effects, and one for each clip that has them, whatever its pieces. */
function groupClips(
  { clips }: MixTrack,
  channels: number,
  panLaw: number,
  makeChain: ChainMaker | null,
): ClipGroup[] {
  const plain = emptyGroup(null);
  const groups = new Map<string, ClipGroup>();
  for (const clip of clips) {
    if (clip.mute) continue;
    let group = groups.get(clip.id);
    if (!group) {
      const effects = clip.fx?.length && channels === 2 ? makeChain?.(clip.fx, channels) : null;
      group = effects ? emptyGroup(effects) : plain;
      groups.set(clip.id, group);
    }
    const planned = planClip(clip, channels, panLaw);
    const { start, end, base, full } = planned;
    group.clips.push(planned);
    group.start = Math.min(group.start, start);
    group.end = Math.max(group.end, end, group.effects ? start - base + full + (clip.fxTail ?? 0) : end);
  }
  return [...new Set(groups.values())];
}

function emptyGroup(effects: Processor | null): ClipGroup {
  return { clips: [], effects, start: Number.POSITIVE_INFINITY, end: Number.NEGATIVE_INFINITY };
}

function planClip(clip: MixClip, channels: number, panLaw: number): PlannedClip {
  const { source, fadeIn, fadeOut, base = 0 } = clip;
  // Between two samples there is nothing to read.
  const [start, length, offset] = [clip.start, clip.length, clip.offset].map(Math.round);
  const panned = channels === 2 && Boolean(clip.panEnv?.length);
  return {
    source,
    start,
    end: start + length,
    offset,
    base,
    full: clip.full ?? length,
    fadeIn,
    fadeInCurve: clip.fadeInCurve ?? 0,
    fadeOut,
    fadeOutCurve: clip.fadeOutCurve ?? 0,
    patch: clipPatch(clip, channels),
    fader: new Fader({
      // A clip panned to the centre plays at its own level, whatever the law gives the centre.
      gain: clip.gain / (panned ? panGain(0, panLaw) : 1),
      volumeEnv: clip.gainEnv,
      panEnv: clip.panEnv,
      panLaw: panned ? panLaw : undefined,
      origin: start - base,
    }),
  };
}
