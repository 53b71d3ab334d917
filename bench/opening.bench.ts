import { SampleChannel } from '../src/audio/samples';
import { decodeChunkFile, readChunkFile } from '../src/files/formats/chunk-file';
import { buildWavHeader } from '../src/files/formats/wav-writer';
import { runInBrowser } from './browser';
import type { OpenSpeed } from './pages/open';
import { rawInput, timeCommand } from './recording';
import { type BenchEntry, bestOf, bestOfAsync } from './run';

const frames = 600 * 48000;

export const openTenMinutes: BenchEntry = {
  name: 'Open ten minutes of 24-bit stereo WAV',
  goal: 'less than three times what copying the samples once takes',
  async run() {
    const header = buildWavHeader({ sampleRate: 48000, channels: 2, frames, bitDepth: 24 });
    const file = new Uint8Array(header.length + frames * 6);
    for (let i = header.length; i < file.length; i++) file[i] = i * 31;
    file.set(header);
    const blob = new Blob([file]);
    const open = await bestOfAsync(3, async () => {
      const parts = decodeChunkFile(blob, await readChunkFile(blob));
      for (let next = await parts.next(); !next.done; next = await parts.next()) {
        for (const samples of next.value.channels) SampleChannel.fromSamples(samples);
      }
    });
    const channels = [new Float32Array(frames), new Float32Array(frames)];
    const copy = bestOf(3, () => channels.map((samples) => samples.slice()));
    return `${open.toFixed(0)} ms (copying the samples takes ${copy.toFixed(0)} ms: ${(open / copy).toFixed(1)} times)`;
  },
};

export const openAnHour: BenchEntry = {
  name: 'Open an hour-long MP3 while a file plays',
  goal: 'no sound missing',
  async run() {
    const { seconds, lost } = await runInBrowser<OpenSpeed>('open');
    const encoding = `${rawInput} -b:a 192k recording.mp3`;
    const reference = timeCommand('ffmpeg', '-i recording.mp3 -f null -', encoding);
    return `${seconds.toFixed(1)} s, ${lost.toFixed(0)} ms of sound missing (for ten minutes ${reference})`;
  },
};
