import { fitChannels } from '../audio/channels';
import { type ChannelMask, crossfade, editChannels, insertAt, padToLength } from '../audio/edits';
import type { SampleChannel } from '../audio/samples';
import type { AudioState } from '../audio/state';

/** The frame at which a take is inserted or, with `punchFrames`, punched in. */
export interface TakePlace {
  readonly start: number;
  /** The maximum length of the punch-in, in frames. Undefined: the take is inserted. */
  readonly punchFrames?: number;
  /** The channels that a punch-in overwrites. */
  readonly mask?: ChannelMask;
  /**
   * The length of the crossfades at the edges of a punch-in, in frames. Default: 0. There is none at an edge without
   * audio beyond it.
   */
  readonly fadeIn?: number;
  readonly fadeOut?: number;
}

/** Returns the state with the take in it. Markers behind inserted audio move; a punch-in moves none. */
export function spliceTake(state: AudioState, take: readonly SampleChannel[], place: TakePlace): AudioState {
  const { start, punchFrames, mask = null } = place;
  if (punchFrames === undefined) return insertAt(state, start, { channels: take });
  const punched = fitChannels({ channels: take }, state.channels.length).map((c) => c.slice(0, punchFrames));
  const frames = punched[0]?.length ?? 0;
  if (frames === 0) return state;
  const end = start + frames;
  return editChannels(padToLength(state, end), mask, (channel, c) =>
    channel.splice(start, end, crossfadeEdges(punched[c], state.channels[c], place)),
  );
}

/** Returns the take with crossfades from and to the audio that it overwrites. */
function crossfadeEdges(
  take: SampleChannel,
  channel: SampleChannel,
  { start, fadeIn = 0, fadeOut = 0 }: TakePlace,
): SampleChannel {
  const end = start + take.length;
  const half = Math.floor(take.length / 2);
  const fadeInFrames = start > 0 && start < channel.length ? Math.min(half, fadeIn) : 0;
  const fadeOutFrames = end < channel.length ? Math.min(half, fadeOut) : 0;
  return take
    .write(0, crossfade(channel.toArray(start, start + fadeInFrames), take.toArray(0, fadeInFrames)))
    .write(
      take.length - fadeOutFrames,
      crossfade(take.toArray(take.length - fadeOutFrames), channel.toArray(end - fadeOutFrames, end)),
    );
}
