/** One channel of source audio, as the engine reads it. */
export interface SourceChannel {
  readonly length: number;
  /** The frames from `from` up to `to` in a new array; zeros where the channel has none. */
  toArray(from: number, to: number): Float32Array;
}

/** The audio behind a graph's clips, by `sourceKey`. */
export type SourceMap = Map<string, readonly SourceChannel[]>;

/** Frames of one `SourceChunk`, the unit in which source audio reaches the mixing code. */
export const sourceChunkFrames = 32768;

/** Source frames `index` × 32768 and on. The last chunk of a source is shorter. */
export interface SourceChunk {
  key: string;
  index: number;
  channels: Float32Array[];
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
