import { startPacing } from '../core/pacing';
import type { SessionDocument } from './document';
import { loopPieces } from './graph/parts';
import { clipEnd } from './queries';
import type { Clip } from './records';

/** Of a clip's gain, in dB. */
export const gainLimits = { min: -48, max: 24 };

/** Enough for a level, and much faster than all of them. */
const sampleStep = 4;
/** Read in one go, between two looks at the clock. */
const pieceFrames = 1 << 20;

/** The average level that a clip plays at, in dB RMS: its gain counts, its envelopes do not. -Infinity without media. */
export async function clipRmsLevel({ pool }: SessionDocument, clip: Clip): Promise<number> {
  let sum = 0;
  let count = 0;
  const pause = startPacing();
  for (const channel of pool.get(clip.sourceId)?.channels ?? []) {
    // A loop is as loud as one pass of it.
    const once = Math.min(clip.length, channel.length);
    for (const { offset, length } of loopPieces(clip, clip.start, clip.start + once, channel.length)) {
      const end = offset + length;
      for (let start = offset; start < end; start += pieceFrames) {
        channel.forEachRun(start, Math.min(end, start + pieceFrames), (samples) => {
          for (let i = 0; i < samples.length; i += sampleStep) sum += samples[i] * samples[i];
          count += Math.ceil(samples.length / sampleStep);
        });
        await pause();
      }
    }
  }
  return count === 0 ? Number.NEGATIVE_INFINITY : 10 * Math.log10(sum / count || 1e-12) + clip.gain;
}

/** What a clip plays of its source, an array for each channel. Null without media. */
export function clipSourceSamples({ pool }: SessionDocument, clip: Clip): Float32Array<ArrayBuffer>[] | null {
  const channels = pool.get(clip.sourceId)?.channels ?? [];
  const pieces = loopPieces(clip, clip.start, clipEnd(clip), channels[0]?.length ?? 0);
  const last = pieces.at(-1);
  if (!last) return null;
  return channels.map((channel) => {
    const samples = new Float32Array(last.start + last.length - clip.start);
    for (const { start, offset, length } of pieces) {
      samples.set(channel.toArray(offset, offset + length), start - clip.start);
    }
    return samples;
  });
}
