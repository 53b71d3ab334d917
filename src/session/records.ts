import { newId } from '../core/documents/new-id';
import type { TimelineState } from '../core/documents/timeline-document';
import type { EffectValues } from '../effects/params';
import type { RackSlot, RackSlots } from '../effects/rack/rack';
import type { SurroundSettings } from '../engine/mix/graph';
import type { SoundAssistantSettings } from './assistant/settings';

/**
 * A session without its audio. Immutable, with structural sharing: an edit makes a new state that shares all unchanged
 * tracks, clips and lists. Drawing, playback and saving compare by identity. Positions are whole frames.
 */
export interface SessionState extends TimelineState {
  readonly bitDepth: number;
  /** In beats a minute. */
  readonly tempo: number;
  readonly beatsPerBar: number;
  readonly metronome: boolean;
  readonly metronomeSound?: string;
  /** Whether overlapping clips crossfade by default. `ClipFade.xf` overrides this. */
  readonly autoCrossfade: boolean;
  /** Audio tracks and buses, from top to bottom. */
  readonly tracks: readonly Track[];
  readonly master: Track;
  /** With equal `z`, the later one lies on top. */
  readonly clips: readonly Clip[];
  /** The keys are "1" to "9". */
  readonly visibilityPresets?: VisibilityPresets;
  readonly video?: VideoClip;
}

export type VisibilityPresets = Readonly<Record<string, VisibilityPreset>>;

export interface VisibilityPreset {
  /** Ids of tracks. */
  readonly hidden: readonly string[];
}

export type TrackType = 'audio' | 'bus' | 'master';

/** 6 is 5.1: L, R, C, LFE, Ls, Rs. */
export type TrackChannels = 1 | 2 | 6;

/** The parameters that can be automated. Volumes are in dB, pans run from -100 (left) to 100. */
export type TrackParameter = 'volume' | 'pan';

export interface Track {
  readonly id: string;
  readonly type: TrackType;
  readonly name: string;
  /** "#" and six hex digits. */
  readonly color: string;
  readonly channels: TrackChannels;
  /** In dB; `silentVolume` and below is silence. */
  readonly volume: number;
  /** -100 to 100. */
  readonly pan: number;
  readonly mute: boolean;
  readonly solo: boolean;
  readonly arm: boolean;
  readonly monitor: boolean;
  readonly input: string;
  /** "master" or the id of a bus. Null: this is the master. */
  readonly output: string | null;
  readonly fx: RackSlots;
  readonly fxPower: boolean;
  /** The input and output gain of the effects, in dB. */
  readonly fxIn: number;
  readonly fxOut: number;
  /** The wet gain, 0 to 1. */
  readonly fxMix: number;
  readonly invert: boolean;
  readonly mode: AutomationMode;
  /** In frames of the session. */
  readonly automation: Readonly<Record<TrackParameter, Envelope>>;
  readonly showAutomation: boolean;
  readonly autoParam: TrackParameter;
  /** In pixels, before the vertical zoom. */
  readonly height: number;
  readonly minimized: boolean;
  readonly hidden: boolean;
  /** At most `sendCount` of them. */
  readonly sends: readonly TrackSend[];
  /** Values of the parametric equalizer. */
  readonly eq: { readonly on: boolean; readonly values: EffectValues };
  /** The surround panner in a 5.1 mix. Null: its defaults. */
  readonly surround: Readonly<SurroundSettings> | null;
}

export interface TrackSend {
  readonly id: string;
  /** The id of a bus. */
  readonly target: string | null;
  readonly level: number;
  readonly pan: number;
  /** Pre-fader. */
  readonly pre: boolean;
  readonly on: boolean;
}

/** A window onto a source of the pool, placed on a track. */
export interface Clip {
  readonly id: string;
  readonly trackId: string;
  readonly sourceId: string;
  readonly name: string;
  /** Null: the colour of the track. */
  readonly color: string | null;
  readonly start: number;
  /** The source frame that plays at `start`. */
  readonly offset: number;
  readonly length: number;
  /** In dB. */
  readonly gain: number;
  readonly fadeIn: ClipFade;
  readonly fadeOut: ClipFade;
  /** In a crossfade at the start of this clip: whether the previous clip fades out with the same curve. */
  readonly crossfade: 'symmetric' | 'asymmetric';
  /** Relative to the start of the clip. */
  readonly volumeEnv: Envelope;
  readonly panEnv: Envelope;
  readonly mute: boolean;
  /** Can't be moved, trimmed or slipped. */
  readonly locked: boolean;
  readonly loop: boolean;
  readonly groupId: string | null;
  /** The stacking order. Higher clips cover lower ones. */
  readonly z: number;
  readonly fx: readonly RackSlot[];
  readonly soundAssistant: SoundAssistantSettings | null;
  readonly stretch: ClipStretch | null;
  readonly remix: ClipRemix | null;
}

export type ClipEdge = 'in' | 'out';

export const fadeFields = { in: 'fadeIn', out: 'fadeOut' } as const;

export interface ClipFade {
  /** The frames of the fade within the clip. */
  readonly length: number;
  readonly curve: number;
  /** Whether to crossfade with an overlapping clip. Absent: as `SessionState.autoCrossfade`. */
  readonly xf?: boolean;
  /**
   * In a piece of a clip that was cut within the fade: the frames of the fade beyond this edge, and those beyond the
   * opposite one. The rest of the fade keeps its gains.
   */
  readonly cut?: readonly [beyond: number, opposite: number];
  /** In a piece of a clip that was cut: the frames of the clip beyond this edge. */
  readonly beyond?: number;
  /**
   * The fade that was audible at this edge before a cut, and the one that was computed from the overlaps after it.
   * `heard` applies until the computed fade changes.
   */
  readonly kept?: { readonly heard: EdgeFade | null; readonly instead: EdgeFade | null };
}

/** The audible fade at an edge of a clip, in frames from that edge inwards. */
export interface EdgeFade {
  /** The silent end. Negative in a piece that was cut within the fade. */
  readonly from: number;
  /** The end at full level. */
  readonly to: number;
  readonly curve: number;
  /** In a crossfade, the curve of the lower clip. */
  readonly over?: number;
}

export interface EnvelopePoint {
  readonly t: number;
  readonly v: number;
  /**
   * For a point that was inserted by a cut: the original line through it or next to it. It keeps the curve of the
   * remaining part.
   */
  readonly on?: EnvelopeLine;
}

export type EnvelopeLine = readonly [from: EnvelopePoint, to: EnvelopePoint];

/** Sorted by `t`. */
export type Envelope = readonly EnvelopePoint[];

/** The time-stretching and pitch-shifting of a clip. */
export interface ClipStretch {
  readonly mode: 'off' | 'realtime' | 'rendered';
  /** The new length relative to the original one. */
  readonly ratio: number;
  readonly semitones: number;
  readonly formants: boolean;
  readonly sourceId: string;
}

/** A remix: music of another length, made of segments of the original. */
export interface ClipRemix {
  readonly sourceId: string;
  readonly offset: number;
  readonly length: number;
  /** In frames. */
  readonly target: number;
  readonly edit: number;
  readonly balance: number;
  readonly maxJump: number;
  /** The crossfade between segments, in frames. */
  readonly xfade: number;
  readonly bpm: number | null;
  readonly segments: readonly (readonly [from: number, to: number])[];
  /** Whether the original clip was looped. Absent in older sessions. */
  readonly loop?: boolean;
}

export interface VideoClip {
  readonly id: string;
  readonly sourceId: string;
  readonly name: string;
  readonly start: number;
  readonly offset: number;
  readonly length: number;
  readonly locked: boolean;
  /** The parts that were removed by deleting time. Absent: none. */
  readonly cuts?: readonly VideoCut[];
}

/** A range of the media that is skipped. A clip has them sorted by `at`. */
export interface VideoCut {
  readonly at: number;
  readonly frames: number;
}

/** In dB. All volumes up to this one are silent. */
export const silentVolume = -96;

export const sendCount = 8;

export const trackColors: readonly string[] = [
  '#3fb68b',
  '#4a90d9',
  '#d9a23f',
  '#c4584f',
  '#9a6fd1',
  '#3fb2c4',
  '#d16fa8',
  '#8bbf4a',
  '#d97a3f',
  '#6f7fd1',
  '#b5b54a',
  '#7a8a99',
];

const masterColor = '#7a8a99';

export const automationModes = [
  { id: 'off', label: 'Off' },
  { id: 'read', label: 'Read' },
  { id: 'write', label: 'Write' },
  { id: 'latch', label: 'Latch' },
  { id: 'touch', label: 'Touch' },
] as const;

export type AutomationMode = (typeof automationModes)[number]['id'];

/** The named curves. Other numbers are valid, too. */
export const fadeCurves = { linear: 0, log: 0.5, cosine: 2 } as const;

/** Completes a track with defaults. */
export function createTrack(given: Partial<Track>): Track {
  const type = given.type ?? 'audio';
  const isMaster = type === 'master';
  const { automation = { volume: [], pan: [] }, eq = { on: false, values: {} } } = given;
  return {
    color: trackColors[0],
    channels: 2,
    volume: 0,
    pan: 0,
    mute: false,
    solo: false,
    arm: false,
    monitor: false,
    input: 'none',
    fx: [],
    fxPower: true,
    fxIn: 0,
    fxOut: 0,
    fxMix: 1,
    invert: false,
    mode: 'read',
    showAutomation: false,
    autoParam: 'volume',
    height: 124,
    minimized: false,
    hidden: false,
    surround: null,
    ...given,
    id: given.id ?? newId(isMaster ? 'm' : 't'),
    type,
    name: given.name || { audio: 'Track', bus: 'Bus', master: 'Mix' }[type],
    output: isMaster ? null : (given.output ?? 'master'),
    sends: isMaster ? [] : (given.sends ?? []).slice(0, sendCount).map(createTrackSend),
    automation,
    eq,
  };
}

/** Completes a send with defaults. */
export function createTrackSend(given: Partial<TrackSend> = {}): TrackSend {
  return { target: null, level: 0, pan: 0, pre: false, on: true, ...given, id: given.id ?? newId('s') };
}

/** The input of `createClip`. */
export type ClipSeed = Partial<Omit<Clip, 'fadeIn' | 'fadeOut' | 'fx'>> &
  Pick<Clip, 'trackId' | 'sourceId' | 'length'> & {
    fadeIn?: Partial<ClipFade>;
    fadeOut?: Partial<ClipFade>;
    fx?: RackSlots;
  };

/** Completes a clip with defaults and rounds its position to whole frames. */
export function createClip(given: ClipSeed): Clip {
  const { remix } = given;
  return {
    name: 'Clip',
    color: null,
    gain: 0,
    crossfade: 'symmetric',
    volumeEnv: [],
    panEnv: [],
    mute: false,
    locked: false,
    loop: false,
    groupId: null,
    z: 0,
    soundAssistant: null,
    stretch: null,
    ...given,
    id: given.id ?? newId('c'),
    start: Math.max(0, Math.round(given.start ?? 0)),
    offset: Math.max(0, Math.round(given.offset ?? 0)),
    length: Math.max(1, Math.round(given.length)),
    fadeIn: { length: 0, curve: 0, ...given.fadeIn },
    fadeOut: { length: 0, curve: 0, ...given.fadeOut },
    fx: (given.fx ?? []).filter((slot) => slot !== null),
    remix: remix && remix.segments.length > 0 ? remix : null,
  };
}

export interface NewSession {
  sampleRate?: number;
  bitDepth?: number;
  /** The number of audio tracks. */
  tracks?: number;
  /** The first tracks. They can refer to buses by name. */
  template?: readonly Partial<Track>[];
  autoCrossfade?: boolean;
  masterChannels?: number;
}

export function createSessionState({
  sampleRate = 48000,
  bitDepth = 32,
  tracks: count = 6,
  template,
  autoCrossfade = true,
  masterChannels = 2,
}: NewSession = {}): SessionState {
  const seeds = template ?? Array.from({ length: count }, (_, index) => ({ name: `Track ${index + 1}` }));
  const tracks = seeds.map((seed, index) =>
    createTrack({ color: trackColors[index % trackColors.length], ...seed }),
  );
  return {
    sampleRate,
    bitDepth,
    tempo: 120,
    beatsPerBar: 4,
    metronome: false,
    autoCrossfade,
    tracks: tracks.map((track) => ({ ...track, output: findOutput(tracks, track) })),
    master: createTrack({
      type: 'master',
      color: masterColor,
      channels: masterChannels === 1 || masterChannels === 6 ? masterChannels : 2,
    }),
    clips: [],
    markers: [],
  };
}

/** The id of an output. Templates refer to buses by name, since each session has new ids. */
function findOutput(tracks: readonly Track[], { output }: Track): string {
  const isBus = ({ type, name }: Track) => type === 'bus' && name === output;
  const target = tracks.find(({ id }) => id === output) ?? tracks.find(isBus);
  return target?.id ?? 'master';
}
