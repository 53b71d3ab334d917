import type { ChainEntry } from './chain';

/**
 * A mix, for playback and offline rendering alike. Positions are frames at `rate`, gains are linear, pans run from -1
 * (left) to 1.
 *
 * Graphs are immutable. Parts that are the same in successive graphs have to be the same objects: only changed tracks
 * are sent to the audio thread, and their clips only if these have changed. Changes during playback are ramped. The
 * latency of effects is compensated.
 */
export interface MixGraph {
  rate?: number;
  tracks: MixTrack[];
  master?: MixMaster;
  /** True: six channels in the order L, R, C, LFE, Ls, Rs. */
  surround?: boolean;
  /** True: playback continues after the last clip until all effects are silent. */
  playsTail?: boolean;
  /** Absent: the balance law. */
  panLaw?: PanLaw;
}

/** An effect chain with its dry/wet mix. */
export interface ChainHost {
  fx?: ChainEntry[];
  /** The wet gain, 0 to 1. Absent: only the output of the chain is audible. */
  fxMix?: number;
  /** The number of effects in the wet path, from the first one on. The others process the dry/wet mix. */
  fxWet?: number;
  /** Gain of the dry path. Absent: 1. */
  fxDry?: number;
}

export interface MixTrack extends ChainHost {
  id: string;
  gain: number;
  pan: number;
  mute?: boolean;
  solo?: boolean;
  /** Stays audible while other tracks are soloed, as the metronome does. */
  soloSafe?: boolean;
  /** Whether the track is a bus, which also mixes the outputs and sends of other tracks. */
  bus?: boolean;
  mono?: boolean;
  invert?: boolean;
  /** The id of the bus that the track feeds. The master, if it is absent, not a bus or the track itself. */
  output?: string;
  sends?: MixSend[];
  clips: MixClip[];
  volumeEnv?: MixEnvelopePoint[];
  /** Added to `pan`. */
  panEnv?: MixEnvelopePoint[];
  /** In a surround graph: the track has six channels. */
  six?: boolean;
  /** In a surround graph, for stereo tracks: the surround panner. */
  surround?: SurroundSettings;
  /** With `surround`: the track is mono, and panned as one source. */
  monoIn?: boolean;
}

/** A clip, or one piece of a looped or split clip. */
export interface MixClip {
  id: string;
  source: string;
  /**
   * The number of channels of the source. In a stereo track, one feeds both sides, six or more are downmixed, and of
   * three to five only the first two are used.
   */
  channels: number;
  start: number;
  /** The source frame that plays at `start`. */
  offset: number;
  length: number;
  gain: number;
  fadeIn: number;
  fadeOut: number;
  fadeInCurve?: number;
  fadeOutCurve?: number;
  /** The offset of this piece from the start of the whole clip. Fades and clip envelopes refer to the whole clip. */
  base?: number;
  /** Length of the whole clip. Absent: `length`. */
  full?: number;
  mute?: boolean;
  mono?: boolean;
  gainEnv?: MixEnvelopePoint[];
  panEnv?: MixEnvelopePoint[];
  fx?: ChainEntry[];
  /** The id of the effect chain. Successive clips with one id share a running chain. Absent: the clip's id. */
  chain?: string;
  /**
   * A short crossfade with an adjacent clip against clicks: the timeline frames at which this clip is silent and at
   * full level. Both clips follow a raised cosine, so that their gains add up to 1.
   */
  spliceFade?: SpliceFade;
  /** The fades that overlapping clips above this one cause. */
  overlapFades?: readonly OverlapFade[];
  /** The tail of the chain after its last clip, in frames. */
  fxTail?: number;
  /**
   * Pre-roll: source frames before `offset` that only the chain gets, so that its effects have settled when the clip
   * begins.
   */
  preRoll?: number;
}

export type SpliceFade = readonly [silent: number, full: number];

/**
 * A fade between `start` and `end` on the timeline, from the frame where the clip is silent to that of its full level.
 */
export interface OverlapFade {
  readonly start: number;
  readonly end: number;
  readonly silent: number;
  readonly full: number;
  readonly curve: number;
}

export interface MixSend {
  target: string;
  gain: number;
  pan: number;
  /** Pre-fader: taken before volume, automation and pan. */
  pre?: boolean;
}

export interface MixMaster extends ChainHost {
  gain?: number;
  invert?: boolean;
  volumeEnv?: MixEnvelopePoint[];
  mono?: boolean;
}

/** Sorted by `t`. Two points at one `t` make a step. */
export interface MixEnvelopePoint {
  t: number;
  v: number;
}

export interface PanLaw {
  mode: string;
  /** Level of each side at centre, in dB. */
  centerDb: number;
}

/** The settings of the surround panner: angles in degrees, the others in percent. */
export interface SurroundSettings {
  angle: number;
  spread: number;
  radius: number;
  center: number;
  lfe: number;
}
