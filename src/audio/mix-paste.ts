import { UserError } from '../core/command';
import { formatBytes } from '../core/ui/byte-size';
import type { Checkpoint } from '../core/yielder';
import { convertChannelCount } from './channels';
import { type AudioClip, alignClip, type ChannelMask, enabledChannels, insertAt, padToLength } from './edits';
import { amplify, type Process, processRange } from './processing';
import type { SampleChannel } from './samples';
import { type AudioState, stateLength } from './state';

export type MixPasteType = 'insert' | 'overlap' | 'overwrite' | 'modulate';

export const mixPasteTypes: readonly { readonly id: MixPasteType; readonly label: string }[] = [
  { id: 'insert', label: 'Insert' },
  { id: 'overlap', label: 'Overlap (Mix)' },
  { id: 'overwrite', label: 'Overwrite' },
  { id: 'modulate', label: 'Modulate' },
];

/** Levels are linear. */
export interface MixPasteOptions {
  type: MixPasteType;
  copied?: number;
  existing?: number;
  invert?: boolean;
  /** The length of the fades at both ends of the whole paste, including all loops. */
  fadeFrames?: number;
  loops?: number;
  mask?: ChannelMask;
}

/** The limit for new audio. Browsers allow a page a few gigabytes at most. */
const maxMixBytes = 2 ** 31;

/** Mixes one sample. `fadeGain` is the gain of the fades, `level` that of the existing audio. */
type Combine = (existing: number, pasted: number, fadeGain: number, level: number) => number;

const combiners: Record<Exclude<MixPasteType, 'insert'>, Combine> = {
  overlap: (existing, pasted, fadeGain, level) => existing * level + pasted * fadeGain,
  overwrite: (existing, pasted, fadeGain) => existing * (1 - fadeGain) + pasted * fadeGain,
  modulate: (existing, pasted, fadeGain, level) => existing * level * (1 - fadeGain + fadeGain * pasted),
};

/**
 * Mixes a clip into the audio from `position` on, and extends the file if needed. Inserted loops share their samples;
 * the other types create new audio for all that they cover.
 */
export async function mixPaste(
  state: AudioState,
  position: number,
  clip: AudioClip,
  options: MixPasteOptions,
  checkpoint: Checkpoint = () => {},
): Promise<AudioState> {
  const { type, copied = 1, existing = 1, invert = false, fadeFrames = 0, loops = 1, mask = null } = options;
  const span = (clip.channels[0]?.length ?? 0) * loops;
  if (span === 0) return state;
  if (type !== 'insert') rejectTooLarge(span * enabledChannels(state, mask).length);
  const gain = invert ? -copied : copied;
  const fitted = await convertChannelCount(alignClip(clip, mask), state.channels.length, checkpoint);
  const scaled = await scale({ ...state, channels: fitted.channels }, gain, checkpoint);
  const pasted = scaled.channels.map((channel) => repeat(channel, loops));
  const fade = Math.min(fadeFrames, Math.floor(span / 2));
  const fadeGainAt = (frame: number) => {
    const framesToEdge = Math.min(frame, span - 1 - frame);
    return framesToEdge < fade ? (framesToEdge + 0.5) / fade : 1;
  };
  if (type === 'insert') {
    const channels = pasted.map((channel) => fadeEnds(channel, fade, fadeGainAt));
    return insertAt(state, position, { channels }, mask);
  }

  const combine = combiners[type];
  const mix: Process = (range, from, to, channel) => {
    const samples = range.toArray(from, to);
    const added = pasted[channel].toArray(from, to);
    for (let i = 0; i < samples.length; i++) {
      const fadeGain = fadeGainAt(from + i);
      samples[i] = combine(samples[i], added[i], fadeGain, 1 + (existing - 1) * fadeGain);
    }
    return samples;
  };
  const end = position + span;
  return processRange(padToLength(state, end), position, end, mix, mask, checkpoint);
}

function rejectTooLarge(samples: number): void {
  const bytes = samples * Float32Array.BYTES_PER_ELEMENT;
  if (bytes <= maxMixBytes) return;
  throw new UserError(`This would take ${formatBytes(bytes)} of memory. Paste it fewer times, or insert it.`);
}

async function scale(audio: AudioState, gain: number, checkpoint: Checkpoint): Promise<AudioState> {
  return gain === 1 ? audio : processRange(audio, 0, stateLength(audio), amplify(gain), null, checkpoint);
}

function repeat(channel: SampleChannel, times: number): SampleChannel {
  return times === 1 ? channel : channel.concat(...Array<SampleChannel>(times - 1).fill(channel));
}

function fadeEnds(
  channel: SampleChannel,
  fade: number,
  fadeGainAt: (frame: number) => number,
): SampleChannel {
  if (fade === 0) return channel;
  const faded = (from: number) =>
    channel.toArray(from, from + fade).map((sample, i) => sample * fadeGainAt(from + i));
  const tail = channel.length - fade;
  return channel.write(0, faded(0)).write(tail, faded(tail));
}
