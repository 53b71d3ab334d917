import type { MixGraph } from './graph';

/** One channel of source audio, as the engine reads it. */
export interface SourceChannel {
  readonly length: number;
  /** The frames from `from` up to `to` in a new array; zeros where the channel has none. */
  toArray(from: number, to: number): Float32Array<ArrayBuffer>;
}

/** The audio behind a graph's clips, by `sourceKey`. */
export type SourceMap = Map<string, readonly SourceChannel[]>;

/** Frames of one `SourceChunk`, the unit in which source audio reaches the mixing code. */
export const sourceChunkFrames = 32768;

/** Source frames `index` × 32768 and on. The last chunk of a source is shorter. */
export interface SourceChunk {
  key: string;
  index: number;
  channels: Float32Array<ArrayBuffer>[];
}

const channelNumbers = new WeakMap<SourceChannel, number>();
let lastChannelNumber = 0;

/** The name of a list of channels: the same channel objects always give the same key. */
export function sourceKey(channels: readonly SourceChannel[]): string {
  return channels.map(channelNumber).join(':');
}

function channelNumber(channel: SourceChannel): number {
  let number = channelNumbers.get(channel);
  if (!number) channelNumbers.set(channel, (number = ++lastChannelNumber));
  return number;
}

/** Copies a chunk out of its source, to be handed to a thread. Behind the source's end it has no frames. */
export function cutChunk(key: string, channels: readonly SourceChannel[], index: number): SourceChunk {
  const start = index * sourceChunkFrames;
  const end = Math.max(start, Math.min(start + sourceChunkFrames, channels[0]?.length ?? 0));
  return { key, index, channels: channels.map((channel) => channel.toArray(start, end)) };
}

/** Visits every chunk that the graph's clips read between two frames of the timeline; some more than once. */
export function visitChunks(
  { tracks }: MixGraph,
  from: number,
  to: number,
  visit: (key: string, index: number) => void,
): void {
  for (const { clips } of tracks) {
    for (const { mute, source, start, offset, length } of clips) {
      const first = Math.max(from, start);
      const last = Math.min(to, start + length);
      if (mute || first >= last) continue;
      const lastIndex = Math.floor((offset + last - start - 1) / sourceChunkFrames);
      for (
        let index = Math.floor((offset + first - start) / sourceChunkFrames);
        index <= lastIndex;
        index++
      ) {
        visit(source, index);
      }
    }
  }
}
