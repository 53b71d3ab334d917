import { adjustMarkersForDelete, adjustMarkersForInsert } from '../core/documents/markers';
import { fitChannels } from './channels';
import { SampleChannel } from './samples';
import { type AudioState, stateLength } from './state';
import { moveTimeReference } from './time-reference';

/** The channels that an edit applies to, one flag per channel. Null: all. */
export type ChannelMask = readonly boolean[] | null;

/** A piece of audio that is copied between states. */
export interface AudioClip {
  readonly sampleRate: number;
  readonly channels: readonly SampleChannel[];
}

type ClipAudio = Pick<AudioClip, 'channels'>;

/** Adapts channel flags to another number of channels. Additional channels are on, and at least one is. */
export function fitChannelFlags(flags: readonly boolean[], count: number): boolean[] {
  const fitted = Array.from({ length: count }, (_, channel) => flags[channel] ?? true);
  return fitted.includes(true) ? fitted : fitted.fill(true);
}

export function isFullMask(mask: ChannelMask): boolean {
  return mask?.every(Boolean) ?? true;
}

export function enabledChannels({ channels }: ClipAudio, mask: ChannelMask): SampleChannel[] {
  return channels.filter((_, channel) => mask?.[channel] ?? true);
}

/**
 * Assigns the channels of a clip to the enabled channels, if their number is the same: audio that was cut from the
 * centre and the LFE of 5.1 is pasted there again. Other clips are returned as they are.
 */
export function alignClip<Clip extends ClipAudio>(clip: Clip, mask: ChannelMask): Clip {
  const { channels } = clip;
  if (mask?.filter(Boolean).length !== channels.length) return clip;
  let next = 0;
  return { ...clip, channels: mask.map((on) => channels[on ? next++ : 0]) };
}

/** Clamps a range to whole frames of the state. Edits of an empty range return the state unchanged. */
export function clampRange(state: AudioState, a: number, b: number): [start: number, end: number] {
  const length = stateLength(state);
  const start = Math.min(length, Math.max(0, Math.round(a)));
  return [start, Math.min(length, Math.max(start, Math.round(b)))];
}

/**
 * Deletes a range, with a crossfade of `smooth` frames at the joint. If some channels are off, the others are silenced
 * instead, since all channels have the same length.
 */
export function deleteRange(
  state: AudioState,
  a: number,
  b: number,
  mask: ChannelMask = null,
  { smooth = 0 } = {},
): AudioState {
  if (!isFullMask(mask)) return silenceRange(state, a, b, mask);
  const [start, end] = clampRange(state, a, b);
  if (start === end) return state;
  const half = Math.min(Math.floor(smooth / 2), start, stateLength(state) - end, end - start);
  const channels = state.channels.map((channel) => {
    const cut = channel.splice(start, end);
    return half < 1 ? cut : cut.write(start - half, crossfadeJoint(channel, start, end, half));
  });
  const later = start === 0 && end < stateLength(state) ? end : 0;
  return {
    ...shiftTimeReference(state, later),
    channels,
    markers: adjustMarkersForDelete(state.markers, start, end),
  };
}

/** Adapts the time reference of audio whose start has moved by some frames. */
function shiftTimeReference(state: AudioState, frames: number): AudioState {
  return { ...state, meta: moveTimeReference(state.meta, state.sampleRate, state.sampleRate, frames) };
}

/** Both sides of the crossfade use deleted audio, so that it does not shorten the rest. */
function crossfadeJoint(channel: SampleChannel, start: number, end: number, half: number): Float32Array {
  return crossfade(channel.toArray(start - half, start + half), channel.toArray(end - half, end + half));
}

/** Inserts a clip. If some channels are off, overwrites the others instead, up to the end of the file. */
export function insertAt(
  state: AudioState,
  position: number,
  clip: ClipAudio,
  mask: ChannelMask = null,
): AudioState {
  const length = stateLength(state);
  const [start] = clampRange(state, position, length);
  const inserted = fitChannels(alignClip(clip, mask), state.channels.length);
  const frames = inserted[0]?.length ?? 0;
  if (frames === 0) return state;
  if (isFullMask(mask)) {
    const channels = state.channels.map((channel, i) => channel.splice(start, start, inserted[i]));
    const earlier = start === 0 && length > 0 ? frames : 0;
    return {
      ...shiftTimeReference(state, -earlier),
      channels,
      markers: adjustMarkersForInsert(state.markers, start, frames),
    };
  }
  const end = Math.min(length, start + frames);
  if (start === end) return state;
  return editChannels(state, mask, (channel, i) =>
    channel.splice(start, end, inserted[i].slice(0, end - start)),
  );
}

export function replaceRange(
  state: AudioState,
  a: number,
  b: number,
  clip: ClipAudio,
  mask: ChannelMask = null,
): AudioState {
  return insertAt(deleteRange(state, a, b, mask), a, clip, mask);
}

export function insertSilence(state: AudioState, position: number, frames: number): AudioState {
  return insertAt(state, position, { channels: [SampleChannel.silence(frames)] });
}

/** Pads a state with silence to a length. */
export function padToLength(state: AudioState, length: number): AudioState {
  const missing = length - stateLength(state);
  if (missing <= 0) return state;
  const silence = SampleChannel.silence(missing);
  return { ...state, channels: state.channels.map((channel) => channel.concat(silence)) };
}

export function silenceRange(state: AudioState, a: number, b: number, mask: ChannelMask = null): AudioState {
  const [start, end] = clampRange(state, a, b);
  if (start === end) return state;
  return editChannels(state, mask, (channel) =>
    channel.splice(start, end, SampleChannel.silence(end - start)),
  );
}

/** Deletes everything outside of a range. */
export function cropToRange(state: AudioState, a: number, b: number): AudioState {
  const [start, end] = clampRange(state, a, b);
  if (start === end) return state;
  return deleteRange(deleteRange(state, end, stateLength(state)), 0, start);
}

/** Returns a range of the enabled channels as a clip. Copies no samples. */
export function extractRange(state: AudioState, a: number, b: number, mask: ChannelMask = null): AudioClip {
  const [start, end] = clampRange(state, a, b);
  const channels = enabledChannels(state, mask).map((channel) => channel.slice(start, end));
  return { sampleRate: state.sampleRate, channels };
}

/** Changes the enabled channels; the others stay the same objects. */
export function editChannels(
  state: AudioState,
  mask: ChannelMask,
  edit: (channel: SampleChannel, index: number) => SampleChannel,
): AudioState {
  const channels = state.channels.map((channel, i) => ((mask?.[i] ?? true) ? edit(channel, i) : channel));
  return { ...state, channels };
}

/** A linear crossfade between two arrays of the same length. */
export function crossfade(from: Float32Array, to: Float32Array): Float32Array {
  return to.map((sample, i) => {
    const gain = (i + 0.5) / to.length;
    return from[i] * (1 - gain) + sample * gain;
  });
}
