import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { availableParallelism, tmpdir } from 'node:os';
import { join } from 'node:path';
import { findTool } from '../scripts/tools.js';
import { runConcurrently } from '../src/core/run-concurrently';
import { runInBrowser } from './browser';
import { makeSong } from './recording';
import { type BenchEntry, bestOfAsync } from './run';

export const convertSongs: BenchEntry = {
  name: 'Batch of 16 songs to MP3',
  goal: 'no longer than ffmpeg on as many processors, a song on each',
  async run() {
    const seconds = Math.min(await runInBrowser<number>('batch'), await runInBrowser<number>('batch'));
    return `${seconds.toFixed(1)} s (${await timeReference()})`;
  },
};

async function timeReference(): Promise<string> {
  if (!findTool('ffmpeg')) return 'ffmpeg is not installed';
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  const song = join(folder, 'song.wav');
  const encode = (index: number) =>
    new Promise<void>((resolve) => {
      const settings = ['-threads', '1', '-i', song, '-b:a', '192k', join(folder, `${index}.mp3`)];
      spawn('ffmpeg', ['-y', ...settings], { stdio: 'ignore' }).on('close', () => resolve());
    });
  const limits = { jobs: availableParallelism() };
  try {
    writeFileSync(song, new Uint8Array(await makeSong().arrayBuffer()));
    const time = await bestOfAsync(2, () => runConcurrently([...Array(16).keys()], encode, { limits }));
    return `ffmpeg takes ${(time / 1000).toFixed(1)} s`;
  } finally {
    rmSync(folder, { recursive: true });
  }
}
