import { spawnSync } from 'node:child_process';
import { appendFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findTool } from '../scripts/tools.js';
import { makeDsp } from '../tests/built-dsp';
import { type BenchEntry, bestOf } from './run';

const dsp = makeDsp();
const rate = 44100;
const minutes = 10;
const frames = 60 * rate;

/** A minute of stereo chords in hiss, as 24-bit samples. Played ten times over it stands for a recording. */
const minute = [0, 1].map((channel) => {
  let state = 1 + channel;
  return Int32Array.from({ length: frames }, (_, i) => {
    state = (state * 48271) % 0x7fffffff;
    const chord = Math.sin(i * 0.031) + Math.sin(i * 0.039 + channel) + Math.sin(i * 0.047);
    return 2 ** 21 * chord * Math.exp(-(i % rate) / 20_000) + state / 2 ** 17;
  });
});

/** How long a command takes with the same recording in a raw file, in words. */
function timeCommand(tool: string, settings: (source: string) => string): string {
  if (!findTool(tool)) return `${tool} is not installed`;
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  try {
    const source = join(folder, 'recording.raw');
    const raw = Buffer.alloc(frames * 6);
    for (let i = 0; i < 2 * frames; i++) raw.writeIntLE(minute[i % 2][i >> 1], 3 * i, 3);
    for (let i = 0; i < minutes; i++) appendFileSync(source, raw);
    const time = bestOf(3, () => spawnSync(tool, settings(source).split(' '), { cwd: folder }));
    return `${tool} takes ${(time / 1000).toFixed(2)} s`;
  } finally {
    rmSync(folder, { recursive: true });
  }
}

export const flac: BenchEntry = {
  name: 'Encode ten minutes of 24-bit stereo as FLAC, level 5',
  goal: 'faster than the reference encoder, 1.3 s where that was measured',
  run() {
    const { x } = dsp;
    const encoder = x.flac_new(rate, 2, 24, 5);
    const blockSize = x.flac_block_size(encoder);
    const time = bestOf(3, () => {
      for (let start = 0; start < minutes * frames; start += blockSize) {
        const from = start % (frames - blockSize);
        const input = new Int32Array(dsp.memory, x.flac_input(encoder) >>> 0, 2 * blockSize);
        minute.forEach((channel, c) => input.set(channel.subarray(from, from + blockSize), c * blockSize));
        x.flac_encode(encoder, blockSize);
      }
    });
    x.flac_free(encoder);
    const format =
      '--force-raw-format --endian=little --sign=signed --channels=2 --bps=24 --sample-rate=44100';
    const reference = timeCommand('flac', (source) => `-5 -s -f ${format} -o recording.flac ${source}`);
    return `${(time / 1000).toFixed(2)} s (${reference})`;
  },
};

export const loudness: BenchEntry = {
  name: 'Measure the loudness and true peak of ten minutes of stereo',
  goal: 'faster than ffmpeg, 2.1 s where that was measured',
  run() {
    const { x } = dsp;
    const meter = x.lufs_new(rate, 2);
    const samples = dsp.floats(2 * frames);
    minute.forEach((channel, c) => {
      samples.view().set(
        Float32Array.from(channel, (sample) => sample / 2 ** 23),
        c * frames,
      );
    });
    const time = bestOf(3, () => {
      for (let i = 0; i < minutes; i++) x.lufs_push(meter, samples.ptr, frames);
    });
    x.lufs_free(meter);
    samples.free();
    const reference = timeCommand(
      'ffmpeg',
      (source) => `-f s24le -ar ${rate} -ac 2 -i ${source} -af ebur128=peak=true -f null -`,
    );
    return `${(time / 1000).toFixed(2)} s (${reference})`;
  },
};
