import { spawnSync } from 'node:child_process';
import { appendFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findTool } from '../scripts/tools.js';
import { bestOf } from './run';

/** The recording with which the program and the native tools are timed: a minute of audio, repeated `minutes` times. */
export const rate = 44100;
export const minutes = 10;
export const frames = 60 * rate;

/** The minute: stereo chords with hiss, as 24-bit samples. */
export const minute = [0, 1].map((channel) => {
  let state = 1 + channel;
  return Int32Array.from({ length: frames }, (_, i) => {
    state = (state * 48271) % 0x7fffffff;
    const chord = Math.sin(i * 0.031) + Math.sin(i * 0.039 + channel) + Math.sin(i * 0.047);
    return 2 ** 21 * chord * Math.exp(-(i % rate) / 20_000) + state / 2 ** 17;
  });
});

export const asFloats = (samples: Int32Array) => Float32Array.from(samples, (sample) => sample / 2 ** 23);

/** The ffmpeg arguments to read the raw file SOURCE. */
export const rawInput = `-y -f s24le -ar ${rate} -ac 2 -i SOURCE`;

/**
 * Times a command that reads the recording from the raw file SOURCE, and describes the result. `before` are the
 * arguments of a preparing run that isn't timed.
 */
export function timeCommand(tool: string, settings: string, before?: string): string {
  if (!findTool(tool)) return `${tool} is not installed`;
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  try {
    const source = join(folder, 'recording.raw');
    const raw = Buffer.alloc(frames * 6);
    for (let i = 0; i < 2 * frames; i++) raw.writeIntLE(minute[i % 2][i >> 1], 3 * i, 3);
    for (let i = 0; i < minutes; i++) appendFileSync(source, raw);
    const run = (words: string) => {
      const args = words.split(' ').map((word) => (word === 'SOURCE' ? source : word));
      spawnSync(tool, args, { cwd: folder });
    };
    if (before) run(before);
    const time = bestOf(3, () => run(settings));
    return `${tool} takes ${(time / 1000).toFixed(2)} s`;
  } finally {
    rmSync(folder, { recursive: true });
  }
}
