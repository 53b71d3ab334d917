import { type ChannelMask, enabledChannels } from './edits';
import type { SampleChannel } from './samples';
import { type AudioState, stateLength } from './state';

export type Direction = 1 | -1;

const windowFrames = 4096;

/**
 * The nearest zero crossing of any enabled channel after or before `position`. Returns the first frame behind the
 * crossing, where a cut clicks least, or `position` if there is none.
 */
export function findZeroCrossing(
  state: AudioState,
  position: number,
  direction: Direction,
  mask: ChannelMask = null,
): number {
  const length = stateLength(state);
  const channels = enabledChannels(state, mask);
  for (let near = position + direction; near > 0 && near < length; near += direction * windowFrames) {
    const far = near + direction * (windowFrames - 1);
    const from = Math.max(1, Math.min(near, far));
    const to = Math.min(length, Math.max(near, far) + 1);
    const found = channels.flatMap((channel) => findCrossingInRange(channel, from, to, direction) ?? []);
    if (found.length > 0) return direction > 0 ? Math.min(...found) : Math.max(...found);
  }
  return position;
}

function findCrossingInRange(channel: SampleChannel, from: number, to: number, direction: Direction) {
  const samples = channel.toArray(from - 1, to);
  const count = to - from;
  for (let step = 0; step < count; step++) {
    const at = direction > 0 ? step + 1 : count - step;
    const before = samples[at - 1];
    const here = samples[at];
    if ((before <= 0 && here > 0) || (before >= 0 && here < 0)) return from + at - 1;
  }
  return undefined;
}
