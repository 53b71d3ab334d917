import { spawnSync } from 'node:child_process';
import { appendFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findTool } from '../scripts/tools.js';
import { frames, minute, minutes, rate } from './recording';
import { bestOf } from './run';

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
