import { probeAudioFile } from './header-probe';
import { cutLongStream, type LongStream } from './long-stream';
import { sniffSampleRate } from './sample-rate';

type Samples = Float32Array<ArrayBuffer>[];

/** The most samples a channel that browsers decode in one go. Beyond it some end the whole page. */
const mostSamples = 2 ** 28;

/**
 * Has the browser decode a compressed file, at the rate it was made at. Long ones go through it in pieces; null
 * when one is too long for it and cannot be cut. The buffer may be empty afterwards.
 */
export async function decodeWithBrowser(
  file: ArrayBuffer,
): Promise<{ sampleRate: number; channels: Samples } | null> {
  const bytes = new Uint8Array(file);
  const decoder = openDecoder(sniffSampleRate(bytes));
  const { sampleRate } = decoder;
  const long = cutLongStream(bytes);
  if (long) return { sampleRate, channels: await decodePieces(decoder, long) };
  if ((await readDuration(bytes)) * sampleRate > mostSamples) return null;
  return { sampleRate, channels: await decode(decoder, file) };
}

/** Decoding resamples to the rate of its context, so the context takes the file's own. */
function openDecoder(sampleRate: number): OfflineAudioContext {
  const usual = 48000;
  try {
    return new OfflineAudioContext(1, 1, sampleRate || usual);
  } catch {
    return new OfflineAudioContext(1, 1, usual);
  }
}

async function decode(decoder: OfflineAudioContext, file: ArrayBuffer): Promise<Samples> {
  const audio = await decoder.decodeAudioData(file);
  return Array.from({ length: audio.numberOfChannels }, (_, channel) => audio.getChannelData(channel));
}

async function decodePieces(decoder: OfflineAudioContext, { samples, pieces }: LongStream): Promise<Samples> {
  let whole: Samples = [];
  let length = 0;
  for (const { file, skipped } of pieces) {
    const piece = await decode(decoder, await file.arrayBuffer());
    if (length === 0) whole = piece.map(() => new Float32Array(samples));
    const end = Math.min(piece[0].length, skipped + samples - length);
    whole.forEach((channel, i) => channel.set((piece[i] ?? piece[0]).subarray(skipped, end), length));
    length += end - skipped;
  }
  return whole.map((channel) => channel.subarray(0, length));
}

/** In seconds; 0 when the file doesn't tell. */
async function readDuration(bytes: Uint8Array): Promise<number> {
  const read = async (start: number, end: number) => bytes.subarray(start, end);
  const { duration = 0 } = await probeAudioFile(bytes.length, read).catch(() => ({ duration: 0 }));
  return duration;
}
