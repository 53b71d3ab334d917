import type { ChainEntry } from './chain';

/**
 * What to play: the one description that playback and offline rendering share. Positions are frames at `rate`, gains
 * are linear, pans run from -1 (left) to 1.
 *
 * A graph that was handed over never changes; a change is a new graph. What is the same in both must be the same object:
 * a track that nothing happened to is then not sent again, and the clips of one whose fader moves are not either. What
 * changes while it plays glides, and what effects delay is made up for: positions are those at which things are heard.
 */
export interface MixGraph {
  rate?: number;
  tracks: MixTrack[];
  master?: MixMaster;
  /** True: six channels in the order L, R, C, LFE, Ls, Rs. */
  surround?: boolean;
  /** True: playback that has come to the end of all clips goes on until their effects are silent. */
  ringsOut?: boolean;
  /** Absent: the balance law. */
  panLaw?: PanLaw;
}

/** A chain of effects with its wet and dry paths. */
export interface ChainHost {
  fx?: ChainEntry[];
  /** Share of the wet path, 0 to 1. Absent: nothing but the chain's output. */
  fxMix?: number;
  /** How many leading entries make the wet path; the others run behind the blend. */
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
  /** Its input is what other tracks route or send to it, plus its own clips. */
  bus?: boolean;
  mono?: boolean;
  invert?: boolean;
  /** The bus this track feeds. Absent, itself or not a bus: the master. */
  output?: string;
  sends?: MixSend[];
  clips: MixClip[];
  volumeEnv?: MixEnvelopePoint[];
  /** Added to `pan`. */
  panEnv?: MixEnvelopePoint[];
  /** In a surround graph: the clips feed six channels directly. */
  six?: boolean;
  /** In a surround graph, for the other tracks: how their signal is placed. */
  surround?: SurroundSettings;
  /** With `surround`: the material is mono, placed as one source at the panner's angle. */
  monoIn?: boolean;
}

/** A clip, or one piece of a looped or split clip. */
export interface MixClip {
  id: string;
  source: string;
  /** Channels of the source. One feeds both sides, six are folded to them; of others, the first two are heard. */
  channels: number;
  start: number;
  /** The source frame heard at `start`. */
  offset: number;
  length: number;
  gain: number;
  fadeIn: number;
  fadeOut: number;
  fadeInCurve?: number;
  fadeOutCurve?: number;
  /** This piece's position in the whole clip, by which fades and clip envelopes run. */
  base?: number;
  /** Length of the whole clip. Absent: `length`. */
  full?: number;
  mute?: boolean;
  mono?: boolean;
  gainEnv?: MixEnvelopePoint[];
  panEnv?: MixEnvelopePoint[];
  fx?: ChainEntry[];
  /** Names the clip's chain. Clips that follow each other through one chain share its name. Absent: the clip's id. */
  chain?: string;
  /**
   * Where the clip takes over from another one, or makes way for it: the frames of the timeline at which it is silent and
   * at its own level. From one to the other it follows a raised cosine, so that the two of them add up.
   */
  handover?: Handover;
  /** Where clips above this one come and go. */
  ramps?: readonly Ramp[];
  /** Frames for which the clip's chain runs on after its last clip. */
  fxTail?: number;
  /** Frames of the source before `offset` that only the chain hears, so that it is in full swing when the clip begins. */
  runIn?: number;
}

export type Handover = readonly [silent: number, full: number];

/** Frames of the timeline in which a clip comes or goes: it is silent at one frame, and at its own level at another. */
export interface Ramp {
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
  /** Taken before the fader, envelope and pan. */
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

export interface SurroundSettings {
  angle: number;
  spread: number;
  radius: number;
  center: number;
  lfe: number;
}
