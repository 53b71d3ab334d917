import { memoize } from '../../core/memoize';
import { ClipReader } from './clip-table';
import { type PackedGraph, preRollLookahead } from './packed-graph';

/** One channel of source audio, as the engine reads it. */
export interface SourceChannel {
  readonly length: number;
  /** Copies the samples from `frame` on, padded with zeros. */
  read(frame: number, samples: Float32Array): void;
}

/** The source audio of a graph's clips, by `sourceKey`. */
export type SourceMap = Map<string, readonly SourceChannel[]>;

/** The length of a `SourceChunk` in frames. */
export const sourceChunkFrames = 32768;

/**
 * A chunk of source audio, as it is sent to threads. Begins at frame `index * sourceChunkFrames`. The last chunk of a
 * source is shorter.
 */
export interface SourceChunk {
  key: string;
  index: number;
  channels: Float32Array<ArrayBuffer>[];
}

let lastChannelNumber = 0;
const channelNumber = memoize((_: SourceChannel) => ++lastChannelNumber);

/** Identifies a list of channels: the same channel objects always give the same key. */
export const sourceKey = memoize((channels: readonly SourceChannel[]) =>
  channels.map(channelNumber).join(':'),
);

/**
 * Copies a chunk of a source, to be transferred to a thread. It is empty beyond the end of the source. Reuses the
 * arrays in `used` if they fit, since allocating costs more than copying.
 */
export function copyChunk(
  key: string,
  channels: readonly SourceChannel[],
  index: number,
  used: SourceChunk['channels'] = [],
): SourceChunk {
  const start = index * sourceChunkFrames;
  const length = Math.max(0, Math.min(sourceChunkFrames, (channels[0]?.length ?? 0) - start));
  const isReusable = used.length === channels.length && used[0]?.length === length;
  const arrays = isReusable ? used : makeArrays(channels.length, length);
  channels.forEach((channel, c) => channel.read(start, arrays[c]));
  return { key, index, channels: arrays };
}

/** The buffers to transfer with a chunk. */
export function buffersOf(channels: SourceChunk['channels']): ArrayBuffer[] {
  return [...new Set(channels.map(({ buffer }) => buffer))];
}

/** Creates views of one buffer, since each transferred buffer costs the audio thread time. */
function makeArrays(count: number, length: number): SourceChunk['channels'] {
  const joined = new Float32Array(count * length);
  return Array.from({ length: count }, (_, c) => joined.subarray(c * length, (c + 1) * length));
}

/**
 * Visits every chunk that clips and pre-rolls need between two frames of the timeline, with the first frame that clips
 * need of it. Some are visited more than once.
 */
export function visitChunks(
  graph: PackedGraph,
  from: number,
  to: number,
  visit: (key: string, index: number, frame: number) => void,
): void {
  const lookahead = preRollLookahead(graph);
  for (const track of graph.tracks) {
    const until = to + lookahead(track);
    for (const { clips: table } of track.clips) {
      const clip = new ClipReader(table);
      for (let row = clip.rowFrom(until) - 1; row >= 0; row--) {
        clip.moveTo(row);
        const { start, end, offset, source, latestEnd } = clip;
        if (latestEnd <= from) break;
        const first = offset + Math.max(from, start) - start;
        const last = offset + Math.min(until, end) - start - 1;
        if (last < first) continue;
        for (let index = chunkAt(first); index <= chunkAt(last); index++) {
          visit(source, index, Math.max(from, start, start - offset + index * sourceChunkFrames));
        }
      }
    }
  }
}

function chunkAt(frame: number): number {
  return Math.floor(frame / sourceChunkFrames);
}
