import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findTool } from '../scripts/tools.js';
import { StreamResampler } from '../src/engine/stream-resampler';
import { makeDsp } from '../tests/built-dsp';
import { type BenchEntry, bestOf } from './run';

const dsp = makeDsp();

function noise(length: number): Float32Array {
  let state = 1;
  return Float32Array.from({ length }, () => {
    state = (state * 48271) % 0x7fffffff;
    return state / 0x7fffffff - 0.5;
  });
}

/** The time that sox takes for the same conversion from file to file, in words. */
function soxConversion(): string {
  if (!findTool('sox')) return 'sox is not installed';
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  try {
    const source = join(folder, 'source.wav');
    spawnSync('sox', ['-n', '-r', '44100', '-c', '2', '-b', '24', source, 'synth', '600', 'pinknoise']);
    const convert = () => spawnSync('sox', [source, join(folder, 'result.wav'), 'rate', '-h', '48000']);
    return `sox takes ${(bestOf(3, convert) / 1000).toFixed(2)} s`;
  } finally {
    rmSync(folder, { recursive: true });
  }
}

export const resampling: BenchEntry = {
  name: 'Convert ten minutes of stereo from 44.1 to 48 kHz',
  goal: 'faster than sox, 1.4 s where that was measured',
  run() {
    const channel = noise(600 * 44100);
    const seconds = [50, 100].map((quality) => {
      const resampler = new StreamResampler(dsp, 44100, 48000, { quality, filter: true });
      const time = 2 * bestOf(3, () => resampler.process(channel, () => {}));
      resampler.free();
      return `${(time / 1000).toFixed(2)} s at quality ${quality}`;
    });
    return `${seconds.join(', ')} (${soxConversion()})`;
  },
};

export const spectra: BenchEntry = {
  name: 'Spectra of 2048 points, one every 512 samples',
  goal: '2000 times real time a channel',
  run() {
    const columns = 256;
    const samples = dsp.copyIn(noise(columns * 512 + 2048));
    const out = dsp.bytes(columns * 1025);
    const analyzer = dsp.x.spec_new(2048, 0);
    const time = bestOf(100, () =>
      dsp.x.spec_columns(analyzer, samples.ptr, samples.n, 512, columns, -120, out.ptr),
    );
    return `${Math.round((columns * 512) / 48 / time)} times real time at 48 kHz`;
  },
};
