import { readBytes } from './bytes';
import { probeAudioFile } from './header-probe';

export interface BrowserAudio {
  readonly sampleRate: number;
  readonly channels: Float32Array<ArrayBuffer>[];
}

/** The maximum number of samples per channel that browsers decode at once. Some crash the page beyond it. */
const maxSamples = 2 ** 28;

/** Browsers can't read files of this size or larger into one buffer. */
const maxBytes = 2 ** 31 - 1;

/**
 * Decodes a whole file at once by `decodeAudioData`, for formats that the streaming decoder doesn't support. Null: the
 * file is too long.
 */
export async function decodeWithBrowser(file: Blob, sampleRate: number): Promise<BrowserAudio | null> {
  const decoder = openDecoder(sampleRate);
  if (file.size >= maxBytes || (await readDuration(file)) * decoder.sampleRate > maxSamples) return null;
  const audio = await decoder.decodeAudioData(await file.arrayBuffer());
  const channels = Array.from({ length: audio.numberOfChannels }, (_, channel) =>
    audio.getChannelData(channel),
  );
  return { sampleRate: decoder.sampleRate, channels };
}

/** `decodeAudioData` resamples to the rate of its context, so create that at the rate of the file. */
function openDecoder(sampleRate: number): OfflineAudioContext {
  const defaultRate = 48000;
  try {
    return new OfflineAudioContext(1, 1, sampleRate || defaultRate);
  } catch {
    return new OfflineAudioContext(1, 1, defaultRate);
  }
}

/** In seconds. 0: unknown. */
async function readDuration(file: Blob): Promise<number> {
  const read = (start: number, end: number) => readBytes(file, start, end);
  const { duration = 0 } = await probeAudioFile(file.size, read).catch(() => ({ duration: 0 }));
  return duration;
}
