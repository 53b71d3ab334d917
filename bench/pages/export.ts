import { SampleChannel } from '../../src/audio/samples';
import { encodeAudio } from '../../src/files/export/encode-audio';
import type { ExportFormatId } from '../../src/files/export/export-formats';
import { defaultExportOptions } from '../../src/files/export/export-options';
import { asFloats, minute, minutes, rate } from '../recording';

export interface ExportSpeed {
  readonly format: ExportFormatId;
  /** As a multiple of real time. */
  readonly speed: number;
  /** The longest time between two animation frames during the export, in milliseconds. */
  readonly maxFrameMs: number;
}

/** Exports the recording in each format with a built-in encoder. */
export async function run(): Promise<ExportSpeed[]> {
  const channels = minute.map((samples) => {
    const channel = SampleChannel.fromSamples(asFloats(samples));
    return channel.concat(...Array(minutes - 1).fill(channel));
  });
  const results: ExportSpeed[] = [];
  for (const format of ['wav', 'flac', 'mp3'] as const) {
    const options = defaultExportOptions({ sampleRate: rate, channels: 2, bitDepth: 24 }, format);
    const frames = measureFrames();
    const start = performance.now();
    await encodeAudio({ sampleRate: rate, channels }, options);
    const speed = (60_000 * minutes) / (performance.now() - start);
    results.push({ format, speed, maxFrameMs: frames.stop() });
  }
  return results;
}

function measureFrames(): { stop(): number } {
  let maxFrameMs = 0;
  let last = performance.now();
  let request = requestAnimationFrame(function next(now) {
    maxFrameMs = Math.max(maxFrameMs, now - last);
    last = now;
    request = requestAnimationFrame(next);
  });
  return {
    stop() {
      cancelAnimationFrame(request);
      return maxFrameMs;
    },
  };
}
