import { fitChannels } from '../audio/channels';
import { insertAt } from '../audio/edits';
import type { SampleChannel } from '../audio/samples';
import type { AudioState } from '../audio/state';

/** Where a take goes: in between at a frame or, with `room`, punched in over at most so many frames. */
export interface TakePlace {
  readonly start: number;
  readonly room?: number;
}

/** The state with the take in it. Inserted audio moves the markers behind it; a punch-in leaves them all. */
export function spliceTake(
  state: AudioState,
  take: readonly SampleChannel[],
  { start, room }: TakePlace,
): AudioState {
  if (room === undefined) return insertAt(state, start, { channels: take });
  const punched = fitChannels({ channels: take }, state.channels.length).map((c) => c.slice(0, room));
  const frames = punched[0]?.length ?? 0;
  if (frames === 0) return state;
  const channels = state.channels.map((channel, c) => channel.splice(start, start + frames, punched[c]));
  return { ...state, channels };
}
