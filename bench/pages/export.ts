import { SampleChannel } from '../../src/audio/samples';
import { encodeAudio } from '../../src/files/export/encode-audio';
import type { ExportFormatId } from '../../src/files/export/export-formats';
import { defaultExportOptions } from '../../src/files/export/export-options';

const sampleRate = 48000;
const seconds = 600;

export interface ExportSpeed {
  readonly format: ExportFormatId;
  /** As a multiple of real time. */
  readonly speed: number;
  /** The longest time between two animation frames during the export, in milliseconds. */
  readonly maxFrameMs: number;
}

/** Exports ten minutes of stereo in each format with a built-in encoder. */
export async function run(): Promise<ExportSpeed[]> {
  const minute = SampleChannel.fromSamples(
    Float32Array.from({ length: 60 * sampleRate }, (_, i) => 0.4 * Math.sin(i * 0.03) + 0.1 * Math.random()),
  );
  const channel = minute.concat(...Array(seconds / 60 - 1).fill(minute));
  const results: ExportSpeed[] = [];
  for (const format of ['wav', 'flac', 'mp3'] as const) {
    const options = defaultExportOptions({ sampleRate, channels: 2, bitDepth: 24 }, format);
    const frames = measureFrames();
    const start = performance.now();
    await encodeAudio({ sampleRate, channels: [channel, channel] }, options);
    const speed = (seconds * 1000) / (performance.now() - start);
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
