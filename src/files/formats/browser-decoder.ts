import { readBytes } from './bytes';
import { probeAudioFile } from './header-probe';

export interface BrowserAudio {
  readonly sampleRate: number;
  readonly channels: Float32Array<ArrayBuffer>[];
}

/** The most samples a channel that browsers decode in one go. Beyond it some end the whole page. */
const maxSamples = 2 ** 28;

/** From this size on, browsers read no file as a whole. */
const maxBytes = 2 ** 31 - 1;

/**
 * Has the browser decode a whole file at once, at that rate, for what its streaming decoder does not read. Null when
 * the file is too long for that.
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

/** Decoding resamples to the rate of its context, so the context takes the file's own. */
function openDecoder(sampleRate: number): OfflineAudioContext {
  const defaultRate = 48000;
  try {
    return new OfflineAudioContext(1, 1, sampleRate || defaultRate);
  } catch {
    return new OfflineAudioContext(1, 1, defaultRate);
  }
}

/** In seconds; 0 when the file doesn't tell. */
async function readDuration(file: Blob): Promise<number> {
  const read = (start: number, end: number) => readBytes(file, start, end);
  const { duration = 0 } = await probeAudioFile(file.size, read).catch(() => ({ duration: 0 }));
  return duration;
}
