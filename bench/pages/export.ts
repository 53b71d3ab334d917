import { SampleChannel } from '../../src/audio/samples';
import { encodeAudio } from '../../src/files/export/encode-audio';
import type { ExportFormatId } from '../../src/files/export/export-formats';
import { defaultExportOptions } from '../../src/files/export/export-options';

const sampleRate = 48000;
const seconds = 600;

export interface ExportSpeed {
  readonly format: ExportFormatId;
  /** Times faster than the audio plays. */
  readonly speed: number;
  /** The longest that the page went without a frame meanwhile, in milliseconds. */
  readonly longestFrame: number;
}

/** Exports ten minutes of stereo in each format that the program encodes itself. */
export async function run(): Promise<ExportSpeed[]> {
  const minute = SampleChannel.fromSamples(
    Float32Array.from({ length: 60 * sampleRate }, (_, i) => 0.4 * Math.sin(i * 0.03) + 0.1 * Math.random()),
  );
  const channel = minute.concat(...Array(seconds / 60 - 1).fill(minute));
  const results: ExportSpeed[] = [];
  for (const format of ['wav', 'flac', 'mp3'] as const) {
    const options = defaultExportOptions({ sampleRate, channels: 2, bitDepth: 24 }, format);
    const frames = watchFrames();
    const start = performance.now();
    await encodeAudio({ sampleRate, channels: [channel, channel] }, options);
    const speed = (seconds * 1000) / (performance.now() - start);
    results.push({ format, speed, longestFrame: frames.stop() });
  }
  return results;
}

function watchFrames(): { stop(): number } {
  let longest = 0;
  let last = performance.now();
  let request = requestAnimationFrame(function next(now) {
    longest = Math.max(longest, now - last);
    last = now;
    request = requestAnimationFrame(next);
  });
  return {
    stop() {
      cancelAnimationFrame(request);
      return longest;
    },
  };
}
