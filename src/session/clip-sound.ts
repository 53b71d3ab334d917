import { SampleChannel } from '../audio/samples';
import { createYielder } from '../core/yielder';
import type { SessionDocument } from './document';
import { loopPieces } from './graph/parts';
import type { Clip } from './records';

/** The range of a clip's gain, in dB. */
export const gainLimits = { min: -48, max: 24 };

/** Every fourth sample is enough for a level. */
const sampleStep = 4;
/** Frames read between two calls of the yielder. */
const blockFrames = 1 << 20;

/** The RMS level of a clip in dB, including its gain but not its envelopes. -Infinity: no media. */
export async function clipRmsLevel({ pool }: SessionDocument, clip: Clip): Promise<number> {
  let sum = 0;
  let count = 0;
  const pause = createYielder();
  for (const channel of pool.get(clip.sourceId)?.channels ?? []) {
    // One pass of a loop has the same level.
    const once = Math.min(clip.length, channel.length);
    for (const { offset, length } of loopPieces(clip, clip.start, clip.start + once, channel.length)) {
      const end = offset + length;
      for (let start = offset; start < end; start += blockFrames) {
        channel.forEachRun(start, Math.min(end, start + blockFrames), (samples) => {
          for (let i = 0; i < samples.length; i += sampleStep) sum += samples[i] * samples[i];
          count += Math.ceil(samples.length / sampleStep);
        });
        await pause();
      }
    }
  }
  return count === 0 ? Number.NEGATIVE_INFINITY : 10 * Math.log10(sum / count || 1e-12) + clip.gain;
}

/**
 * The audio of a clip without its gain, fades and effects. Null: no media, or the clip starts after the end of its
 * source.
 */
export function clipChannels(
  { pool }: SessionDocument,
  { sourceId, offset, length, loop }: Pick<Clip, 'sourceId' | 'offset' | 'length' | 'loop'>,
): SampleChannel[] | null {
  const channels = pool.get(sourceId)?.channels ?? [];
  const pieces = loopPieces({ start: 0, offset, loop }, 0, length, channels[0]?.length ?? 0);
  if (pieces.length === 0) return null;
  return channels.map((channel) =>
    SampleChannel.empty().concat(
      ...pieces.map((piece) => channel.slice(piece.offset, piece.offset + piece.length)),
    ),
  );
}

/** The samples of a clip for each channel, without its gain, fades and effects. Null like `clipChannels`. */
export function clipSourceSamples(session: SessionDocument, clip: Clip): Float32Array<ArrayBuffer>[] | null {
  return clipChannels(session, clip)?.map((channel) => channel.toArray()) ?? null;
}
