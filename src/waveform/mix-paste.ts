/*
 * Pastes a clip into audio by inserting it, or by mixing, replacing or modulating what is already
 * there. The clip is first matched to the channel count, scaled and looped, so that the fades run
 * over the whole paste. An insert then only fades the ends and moves the existing audio apart. The
 * other types check the size, lengthen the channels if needed and compute the covered span slice
 * by slice, reporting progress after each.
 */
import { UserError } from '../core/command';
import { formatBytes } from '../core/ui/byte-size';
import type { Checkpoint } from '../core/ui/progress';
import { convertChannelCount } from './channels';
import { type AudioClip, type ChannelMask, insertAt } from './edits';
import { SampleChannel } from './samples';
import { type AudioState, stateLength } from './state';

export type MixPasteType = 'insert' | 'overlap' | 'overwrite' | 'modulate';

export const mixPasteTypes: readonly { readonly id: MixPasteType; readonly label: string }[] = [
  { id: 'insert', label: 'Insert' },
  { id: 'overlap', label: 'Overlap (Mix)' },
  { id: 'overwrite', label: 'Overwrite' },
  { id: 'modulate', label: 'Modulate' },
];

/** Levels are factors. */
export interface MixPasteOptions {
  type: MixPasteType;
  copied?: number;
  existing?: number;
  invert?: boolean;
  /** Length of the fade at each end of the whole paste, however often it loops. */
  fadeFrames?: number;
  loops?: number;
  mask?: ChannelMask;
}

/** More new audio than this is refused: a browser gives a page a few gigabytes at best. */
const largestMixBytes = 2 ** 31;
const sliceFrames = 65536;

/** One sample of the mix. `share` is where the fades stand, `level` what is left of the existing audio. */
type Combine = (existing: number, pasted: number, share: number, level: number) => number;

/**
 * With a share of 0 each formula gives back the existing sample, as the level is then 1. With
 * existing 0.8, pasted 0.5, share 1 and level 0.5, overlap gives 0.9, overwrite 0.5 and modulate
 * 0.2.
 */
const combiners: Record<Exclude<MixPasteType, 'insert'>, Combine> = {
  overlap: (existing, pasted, share, level) => existing * level + pasted * share,
  overwrite: (existing, pasted, share) => existing * (1 - share) + pasted * share,
  modulate: (existing, pasted, share, level) => existing * level * (1 - share + share * pasted),
};

/**
 * Combines a clip with the audio from `position` on, and lengthens the file where it runs past the end.
 * Inserted loops copy nothing; the other types make as much new audio as they cover.
 */
export async function mixPaste(
  state: AudioState,
  position: number,
  clip: AudioClip,
  options: MixPasteOptions,
  checkpoint: Checkpoint = () => {},
): Promise<AudioState> {
  const { type, copied = 1, existing = 1, invert = false, fadeFrames = 0, loops = 1, mask = null } = options;
  const pasted = convertChannelCount(clip, state.channels.length).channels.map((channel) =>
    repeat(scale(channel, invert ? -copied : copied), loops),
  );
  const span = pasted[0]?.length ?? 0;
  // An empty clip returns the same state object, not a copy.
  if (span === 0) return state;
  // At most half the span, so that the two fades never overlap: a span of 5 allows 2 frames.
  const fade = Math.min(fadeFrames, Math.floor(span / 2));
  const shareAt = (frame: number) => {
    // Counts from the nearer end, which makes both fades mirror images. With a span of 10 and a
    // fade of 4, frames 0 and 9 get 0.125, frames 3 and 6 get 0.875, and frames 4 and 5 get 1.
    const nearest = Math.min(frame, span - 1 - frame);
    return nearest < fade ? (nearest + 0.5) / fade : 1;
  };
  if (type === 'insert') {
    const channels = pasted.map((channel) => fadeEnds(channel, fade, shareAt));
    return insertAt(state, position, { channels }, mask);
  }

  // Comes before the mixing allocates anything, and counts only the channels that the mask lets
  // through.
  refuseTooLarge(span * state.channels.filter((_, i) => mask?.[i] ?? true).length);
  const combine = combiners[type];
  // Pasting 20 frames at 90 into a file of 100 adds 10 frames of silence. Channels outside the
  // mask get them too, so that all stay equally long.
  const missing = SampleChannel.silence(position + span - stateLength(state));
  const channels = state.channels.map((channel) => (missing.length > 0 ? channel.concat(missing) : channel));
  for (const [i, channel] of channels.entries()) {
    if (mask && !mask[i]) continue;
    const mixed = await mixChannel(
      channel.slice(position, position + span),
      pasted[i],
      (sample, added, frame) => {
        const share = shareAt(frame);
        // The existing level slides along with the fade: for a target of 0.5 and a share of 0.25
        // it is 0.875. This avoids a jump in volume where the paste begins and ends.
        return combine(sample, added, share, 1 + (existing - 1) * share);
      },
      (done) => checkpoint((i + done) / channels.length),
    );
    channels[i] = channel.splice(position, position + span, mixed);
  }
  return { ...state, channels };
}

async function mixChannel(
  channel: SampleChannel,
  pasted: SampleChannel,
  mix: (sample: number, added: number, frame: number) => number,
  checkpoint: Checkpoint,
): Promise<SampleChannel> {
  const slices: SampleChannel[] = [];
  for (let start = 0; start < channel.length; start += sliceFrames) {
    const end = Math.min(channel.length, start + sliceFrames);
    const added = pasted.toArray(start, end);
    const samples = channel.toArray(start, end);
    // The frame counts from the start of the paste, not of the slice, or the fades would start
    // again in each slice.
    for (let i = 0; i < samples.length; i++) samples[i] = mix(samples[i], added[i], start + i);
    slices.push(SampleChannel.fromSamples(samples));
    await checkpoint(end / channel.length);
  }
  return SampleChannel.empty().concat(...slices);
}

/**
 * At 4 bytes a sample, 536,870,912 samples over all mixed channels are just accepted.
 */
function refuseTooLarge(samples: number): void {
  const bytes = samples * Float32Array.BYTES_PER_ELEMENT;
  if (bytes <= largestMixBytes) return;
  throw new UserError(`This would take ${formatBytes(bytes)} of memory. Paste it fewer times, or insert it.`);
}

function scale(channel: SampleChannel, gain: number): SampleChannel {
  return gain === 1 ? channel : SampleChannel.fromSamples(channel.toArray().map((sample) => sample * gain));
}

/**
 * Expects a whole number from 1 up, since `Array` throws on a negative or fractional length. Three
 * times means the channel followed by two more references to it.
 */
function repeat(channel: SampleChannel, times: number): SampleChannel {
  return times === 1 ? channel : channel.concat(...Array<SampleChannel>(times - 1).fill(channel));
}

/**
 * Reads and rewrites only the two ends. They must not overlap, which the limit of half the span
 * ensures.
 */
function fadeEnds(channel: SampleChannel, fade: number, shareAt: (frame: number) => number): SampleChannel {
  if (fade === 0) return channel;
  const faded = (from: number) =>
    channel.toArray(from, from + fade).map((sample, i) => sample * shareAt(from + i));
  const tail = channel.length - fade;
  return channel.write(0, faded(0)).write(tail, faded(tail));
}
