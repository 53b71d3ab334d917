import { onceFor } from '../../core/once-for';
import { ClipReader } from './clip-table';
import type { PackedTrack } from './packed-graph';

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

let lastChannelNumber = 0;
const channelNumber = onceFor((_: SourceChannel) => ++lastChannelNumber);

/** The name of a list of channels, which never changes: the same channel objects always give the same key. */
export const sourceKey = onceFor((channels: readonly SourceChannel[]) =>
  channels.map(channelNumber).join(':'),
);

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
  const fits = used.length === channels.length && used[0]?.length === length;
  const arrays = fits ? used : makeArrays(channels.length, length);
  channels.forEach((channel, c) => channel.read(start, arrays[c]));
  return { key, index, channels: arrays };
}

/** What moves with a chunk's channels to another thread. */
export function buffersOf(channels: SourceChunk['channels']): ArrayBuffer[] {
  return [...new Set(channels.map(({ buffer }) => buffer))];
}

/** In one buffer: each one that passes costs the audio thread time. */
function makeArrays(count: number, length: number): SourceChunk['channels'] {
  const all = new Float32Array(count * length);
  return Array.from({ length: count }, (_, c) => all.subarray(c * length, (c + 1) * length));
}

/**
 * Visits every chunk that clips read between two frames of the timeline, with the frame at which it is first needed
 * there; some more than once.
 */
export function visitChunks(
  tracks: readonly PackedTrack[],
  from: number,
  to: number,
  visit: (key: string, index: number, frame: number) => void,
): void {
  for (const { clips: groups } of tracks) {
    for (const { clips: table } of groups) {
      const clip = new ClipReader(table);
      for (let row = clip.rowFrom(to) - 1; row >= 0; row--) {
        clip.moveTo(row);
        const { start, end, offset, source, reach } = clip;
        if (reach <= from) break;
        const first = offset + Math.max(from, start) - start;
        const last = offset + Math.min(to, end) - start - 1;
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
