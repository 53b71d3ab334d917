import { adjustMarkersForDelete, adjustMarkersForInsert } from '../core/documents/markers';
import { fitChannels } from './channels';
import { SampleChannel } from './samples';
import { type AudioState, stateLength } from './state';
import { moveTimeReference } from './time-reference';

/** Which channels an edit may touch, one flag a channel. Null stands for all of them. */
export type ChannelMask = readonly boolean[] | null;

/** Audio on its way from one state to another. */
export interface AudioClip {
  readonly sampleRate: number;
  readonly channels: readonly SampleChannel[];
}

type ClipAudio = Pick<AudioClip, 'channels'>;

/** The flags of channels for a file that may have more of them, which are on, or fewer. One at least is on. */
export function fitFlags(flags: readonly boolean[], count: number): boolean[] {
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
 * A clip of just as many channels as are on, each in the place of one of them: what was cut from the centre and the LFE of
 * 5.1 goes back there in its order. Any other clip stays as it is.
 */
export function alignClip<Clip extends ClipAudio>(clip: Clip, mask: ChannelMask): Clip {
  const { channels } = clip;
  if (mask?.filter(Boolean).length !== channels.length) return clip;
  let next = 0;
  return { ...clip, channels: mask.map((on) => channels[on ? next++ : 0]) };
}

/** The range in whole frames of the state. An edit of an empty one returns the state that it was given. */
export function clampRange(state: AudioState, a: number, b: number): [start: number, end: number] {
  const length = stateLength(state);
  const start = Math.min(length, Math.max(0, Math.round(a)));
  return [start, Math.min(length, Math.max(start, Math.round(b)))];
}

/**
 * Takes the range out, with `smooth` frames of crossfade where the two sides meet. Time can only go from
 * all channels at once: with some of them off, the others fall silent instead.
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
    ...beginLater(state, later),
    channels,
    markers: adjustMarkersForDelete(state.markers, start, end),
  };
}

/** For audio that now begins with another frame: what stays of a recording keeps its time of the day. */
function beginLater(state: AudioState, frames: number): AudioState {
  return { ...state, meta: moveTimeReference(state.meta, state.sampleRate, state.sampleRate, frames) };
}

/** Both sides run on into the deleted audio, so the joint costs no time. */
function crossfadeJoint(channel: SampleChannel, start: number, end: number, half: number): Float32Array {
  return crossfade(channel.toArray(start - half, start + half), channel.toArray(end - half, end + half));
}

/** Inserts the clip or, with some channels off, overwrites the others as far as the file goes. */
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
      ...beginLater(state, -earlier),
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

/** The state with silence at its end, where it is shorter. */
export function lengthenTo(state: AudioState, length: number): AudioState {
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

/** Leaves nothing but the range. */
export function cropToRange(state: AudioState, a: number, b: number): AudioState {
  const [start, end] = clampRange(state, a, b);
  if (start === end) return state;
  return deleteRange(deleteRange(state, end, stateLength(state)), 0, start);
}

/** The enabled channels' part of the range, as a clip. Copies no samples. */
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

/** One run of samples turning into another of the same length. */
export function crossfade(from: Float32Array, to: Float32Array): Float32Array {
  return to.map((sample, i) => {
    const share = (i + 0.5) / to.length;
    return from[i] * (1 - share) + sample * share;
  });
}
