import type { MixGraph } from './graph';

/** One channel of source audio, as the engine reads it. */
export interface SourceChannel {
  readonly length: number;
  /** Fills `samples` with what the channel holds from `frame` on, and with zeros behind its end. */
  read(frame: number, samples: Float32Array): void;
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

/**
 * Copies a chunk out of its source, to be handed to a thread. Behind the source's end it has no frames. Arrays of
 * an earlier chunk are filled again where they fit, since fresh memory costs more than the copy.
 */
export function cutChunk(
  key: string,
  channels: readonly SourceChannel[],
  index: number,
  used: SourceChunk['channels'] = [],
): SourceChunk {
  const start = index * sourceChunkFrames;
  const length = Math.max(0, Math.min(sourceChunkFrames, (channels[0]?.length ?? 0) - start));
  const cut = channels.map((channel, c) => {
    const samples = used[c]?.length === length ? used[c] : new Float32Array(length);
    channel.read(start, samples);
    return samples;
  });
  return { key, index, channels: cut };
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
