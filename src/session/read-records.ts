import { type Marker, type MarkerType, markerTypes } from '../core/documents/markers';
import { newId } from '../core/documents/new-id';
import { arrayOf, clampedNumber, isRecord, type Validator } from '../core/setting-validators';
import type { EffectValues } from '../effects/params';
import type { RackSlot, RackSlots } from '../effects/rack/rack';
import { getEffect } from '../effects/registry';
import { normalizeValues } from '../effects/values';
import { normalizeSurround } from '../engine/mix/surround';
import { normalizeAssistantSettings } from './assistant/read';
import { readRemix, readStretch } from './read-derived';
import { fieldsOf, flag, frame, longText, mediaFile, oneOf, signedFrame, text } from './read-fields';
import {
  automationModes,
  type Clip,
  type ClipFade,
  type ClipSeed,
  createClip,
  createTrack,
  type EdgeFade,
  type Envelope,
  type EnvelopePoint,
  silentVolume,
  type Track,
  type TrackChannels,
  type TrackSend,
  type TrackType,
  type VideoClip,
  type VideoCut,
} from './records';
import type { VideoEntry } from './video';

/**
 * Validates the parts of sessions from files and settings, field by field. Invalid values are ignored, and missing ones
 * get the defaults of their records.
 */

const maxPoints = 1_000_000;

const textOrNull: Validator<string | null> = (stored) => (stored === null ? null : text(stored));
const decibels = clampedNumber(silentVolume, 60);
const pan = clampedNumber(-100, 100);
/** Colours are inserted into styles, so nothing else may pass. */
const color: Validator<string> = (stored) =>
  typeof stored === 'string' && /^#[0-9a-f]{6}$/i.test(stored) ? stored : undefined;

function envelope(value: Validator<number>): Validator<Envelope> {
  const pointAt =
    (time: Validator<number>): Validator<EnvelopePoint> =>
    (stored) => {
      const { t, v } = fieldsOf<EnvelopePoint>({ t: time, v: value })(stored) ?? {};
      return t === undefined || v === undefined ? undefined : { t, v };
    };
  const line = arrayOf(pointAt(signedFrame));
  const point: Validator<EnvelopePoint> = (stored) => {
    const read = pointAt(frame)(stored);
    const [from, to] = (read && line((stored as EnvelopePoint).on)) ?? [];
    return read && to && to.t > from.t ? { ...read, on: [from, to] } : read;
  };
  return (stored) =>
    arrayOf(point)(stored)
      ?.slice(0, maxPoints)
      .toSorted((a, b) => a.t - b.t);
}

/** Limits stored values to the parameters of their effect. */
function readValues(effect: string, stored: unknown): EffectValues {
  const given = isRecord(stored) ? (stored as EffectValues) : {};
  const definition = getEffect(effect);
  if (!definition) return given;
  const fitted = Object.entries(normalizeValues(definition, given));
  return Object.fromEntries(fitted.filter(([name]) => Object.hasOwn(given, name)));
}

const slot: Validator<RackSlot> = (stored) => {
  if (!isRecord(stored) || typeof stored.effect !== 'string') return undefined;
  const { id, effect, values, enabled } = stored;
  return {
    id: text(id) ?? newId('fx'),
    effect,
    values: readValues(effect, values),
    enabled: enabled !== false,
  };
};

const slots: Validator<RackSlots> = (stored) =>
  Array.isArray(stored) ? stored.slice(0, 64).map((entry) => slot(entry) ?? null) : undefined;

const send = fieldsOf<TrackSend>({ id: text, target: textOrNull, level: decibels, pan, pre: flag, on: flag });

const equalizer: Validator<Track['eq']> = (stored) =>
  isRecord(stored)
    ? { on: stored.on === true, values: readValues('parametricEq', stored.values) }
    : undefined;

const trackFields = fieldsOf<Track>({
  id: text,
  type: oneOf<TrackType>(['audio', 'bus', 'master']),
  name: text,
  color,
  channels: oneOf<TrackChannels>([1, 2, 6]),
  volume: decibels,
  pan,
  mute: flag,
  solo: flag,
  arm: flag,
  monitor: flag,
  input: text,
  output: textOrNull,
  fx: slots,
  fxPower: flag,
  fxIn: decibels,
  fxOut: decibels,
  fxMix: clampedNumber(0, 1),
  invert: flag,
  mode: oneOf(automationModes.map(({ id }) => id)),
  automation: (stored) =>
    isRecord(stored)
      ? { volume: envelope(decibels)(stored.volume) ?? [], pan: envelope(pan)(stored.pan) ?? [] }
      : undefined,
  showAutomation: flag,
  autoParam: oneOf(['volume', 'pan'] as const),
  height: clampedNumber(28, 10_000),
  minimized: flag,
  hidden: flag,
  sends: (stored) => arrayOf(send)(stored) as readonly TrackSend[] | undefined,
  eq: equalizer,
  surround: (stored) => (isRecord(stored) ? normalizeSurround(stored) : null),
});

/** Null: not a track. */
export function readTrack(stored: unknown): Track | null {
  const fields = trackFields(stored);
  return fields ? createTrack(fields) : null;
}

const edgeFadeFields = fieldsOf<EdgeFade>({
  from: signedFrame,
  to: signedFrame,
  curve: clampedNumber(-10, 10),
  over: clampedNumber(-10, 10),
});
const edgeFade = (stored: unknown) => {
  const { from, to, curve, over } = edgeFadeFields(stored) ?? {};
  if (from === undefined || to === undefined || curve === undefined) return null;
  return over === undefined ? { from, to, curve } : { from, to, curve, over };
};

const fade = fieldsOf<ClipFade>({
  length: frame,
  curve: clampedNumber(-10, 10),
  xf: flag,
  cut(stored) {
    const [beyond, opposite] = arrayOf(frame)(stored) ?? [];
    return opposite === undefined ? undefined : [beyond, opposite];
  },
  beyond: frame,
  kept: (stored) =>
    isRecord(stored) ? { heard: edgeFade(stored.heard), instead: edgeFade(stored.instead) } : undefined,
});

const clipFields = fieldsOf<Clip>({
  id: text,
  trackId: text,
  sourceId: text,
  name: text,
  color,
  start: frame,
  offset: frame,
  length: frame,
  gain: decibels,
  fadeIn: fade as Validator<ClipFade>,
  fadeOut: fade as Validator<ClipFade>,
  crossfade: oneOf(['symmetric', 'asymmetric'] as const),
  volumeEnv: envelope(decibels),
  panEnv: envelope(pan),
  mute: flag,
  locked: flag,
  loop: flag,
  groupId: text,
  z: clampedNumber(-1e9, 1e9),
  fx: (stored) => slots(stored)?.filter((entry) => entry !== null),
  stretch: readStretch,
  remix: readRemix,
});

/** Null: not a clip of a track. Older sessions store `soundAssistant` as `assist`. */
export function readClip(stored: unknown): Clip | null {
  const fields = clipFields(stored);
  if (!fields?.trackId || !isRecord(stored)) return null;
  const soundAssistant = normalizeAssistantSettings(stored.soundAssistant ?? stored.assist);
  return createClip({ sourceId: '', length: 1, ...fields, soundAssistant } as ClipSeed);
}

/** Null: not a marker. */
export function readMarker(stored: unknown): Marker | null {
  const fields = fieldsOf<Marker>({
    id: text,
    name: text,
    start: frame,
    duration: frame,
    type: oneOf<MarkerType>(markerTypes.map(({ id }) => id)),
    description: longText,
  })(stored);
  if (!fields?.id) return null;
  return { name: '', start: 0, duration: 0, type: 'cue', description: '', id: fields.id, ...fields };
}

/** Null: not a video clip. */
export function readVideoClip(stored: unknown): VideoClip | null {
  const fields = fieldsOf<VideoClip>({
    id: text,
    sourceId: text,
    name: text,
    start: frame,
    offset: frame,
    length: frame,
    locked: flag,
    cuts: arrayOf((cut) => {
      const { at, frames } = fieldsOf<VideoCut>({ at: frame, frames: frame })(cut) ?? {};
      return at === undefined || frames === undefined ? undefined : { at, frames };
    }),
  })(stored);
  if (!fields?.id || !fields.sourceId || !fields.length) return null;
  const { id, sourceId, length } = fields;
  return { name: 'Video', start: 0, offset: 0, locked: false, ...fields, id, sourceId, length };
}

/** Null: not a video. */
export function readVideoEntry(stored: unknown): VideoEntry | null {
  const fields = fieldsOf<VideoEntry>({
    id: text,
    name: text,
    mime: text,
    width: frame,
    height: frame,
    duration: clampedNumber(0, 1e9),
    fps: clampedNumber(0, 1000),
    path: text,
    file: mediaFile,
  })(stored);
  if (!fields?.id) return null;
  return { name: 'Video', mime: '', width: 0, height: 0, duration: 0, fps: 0, ...fields, id: fields.id };
}
