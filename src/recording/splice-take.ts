import { fitChannels } from '../audio/channels';
import { type ChannelMask, crossfade, editChannels, insertAt, padToLength } from '../audio/edits';
import type { SampleChannel } from '../audio/samples';
import type { AudioState } from '../audio/state';

/** Where a take goes: in between at a frame or, with `room`, punched in over at most so many frames. */
export interface TakePlace {
  readonly start: number;
  readonly room?: number;
  /** Which channels a punch-in overwrites. */
  readonly mask?: ChannelMask;
  /** Over how many frames a punched-in take comes in, and goes again where audio follows. Default: at once. */
  readonly fadeIn?: number;
  readonly fadeOut?: number;
}

/** The state with the take in it. Inserted audio moves the markers behind it; a punch-in leaves them all. */
export function spliceTake(state: AudioState, take: readonly SampleChannel[], place: TakePlace): AudioState {
  const { start, room, mask = null } = place;
  if (room === undefined) return insertAt(state, start, { channels: take });
  const punched = fitChannels({ channels: take }, state.channels.length).map((c) => c.slice(0, room));
  const frames = punched[0]?.length ?? 0;
  if (frames === 0) return state;
  const end = start + frames;
  return editChannels(padToLength(state, end), mask, (channel, c) =>
    channel.splice(start, end, blendEdges(punched[c], state.channels[c], place)),
  );
}

/** The take as it sounds where it lies in a channel: from and to what is there. */
function blendEdges(
  take: SampleChannel,
  channel: SampleChannel,
  { start, fadeIn = 0, fadeOut = 0 }: TakePlace,
): SampleChannel {
  const end = start + take.length;
  const half = Math.floor(take.length / 2);
  const rise = start > 0 && start < channel.length ? Math.min(half, fadeIn) : 0;
  const fall = end < channel.length ? Math.min(half, fadeOut) : 0;
  return take
    .write(0, crossfade(channel.toArray(start, start + rise), take.toArray(0, rise)))
    .write(take.length - fall, crossfade(take.toArray(take.length - fall), channel.toArray(end - fall, end)));
}
