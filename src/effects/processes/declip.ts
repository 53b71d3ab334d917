import { dbToGain, gainToDb } from '../../core/decibels';
import type { DspBuffer } from '../../engine/dsp';
import { pieceFrames, readPieces } from '../pieces';
import type { EffectJob, RangeJob } from '../range-job';

/** Rebuilds what was cut off near the loudest sample, and makes room for it. */
export async function declip(
  job: EffectJob<{
    readonly gain: number;
    readonly tolerance: number;
    readonly minRun: number;
    readonly method: number;
  }>,
): Promise<void> {
  const { gain, tolerance, minRun, method } = job.values;
  const peak = await findPeak(job);
  if (peak === 0) {
    for (const channel of job.channels) channel.keep(0, job.length);
    return;
  }
  const level = Math.fround(peak * (1 - tolerance / 100) * 0.99999);
  const isCut = (sample: number) => Math.abs(sample) >= level;

  // The room that tops need is known when the last of them is rebuilt. Until then only they are kept.
  const tops: Float32Array[] = [];
  let highest = 0;
  const rebuilding = { ...job, onProgress: (done: number) => job.onProgress(0.9 * done) };
  await visitPieces(rebuilding, ({ ptr, n, view }, from, to) => {
    const old = view().slice(from, to);
    job.dsp.x.rs_declip(ptr, n, level, minRun, method);
    const rebuilt = view()
      .subarray(from, to)
      .filter((_, i) => isCut(old[i]));
    for (const sample of rebuilt) highest = Math.max(highest, Math.abs(sample));
    tops.push(rebuilt);
  });

  const factor = dbToGain(roomForTops(gain, highest));
  const selected = job.channels.filter((channel) => channel.selected);
  let piece = 0;
  for await (const { samples, to } of readPieces(selected, job.length)) {
    for (const [c, old] of samples.entries()) {
      const rebuilt = tops[piece++];
      let used = 0;
      for (let i = 0; i < old.length; i++) old[i] = factor * (isCut(old[i]) ? rebuilt[used++] : old[i]);
      selected[c].write(old);
    }
    job.onProgress(0.9 + (0.1 * to) / job.length);
  }
}

/**
 * By how many decibels sound is lowered whose rebuilt tops reach up to `highest`: at least by `gain`, and so far that
 * no file cuts them off again. Who asks for 0 dB keeps the level as it is.
 */
export function roomForTops(gain: number, highest: number): number {
  return gain === 0 ? 0 : Math.min(gain, -gainToDb(Math.max(1, highest)));
}

async function findPeak({ channels, length, dsp }: RangeJob): Promise<number> {
  const selected = channels.filter((channel) => channel.selected);
  let peak = 0;
  for await (const { samples } of readPieces(selected, length)) {
    for (const piece of samples) peak = Math.max(peak, dsp.peaks(piece, piece.length)[0]);
  }
  return peak;
}

/** What repairs see of the audio on each side of their piece. */
const context = 4096;

/** Hands on each channel piece by piece, which lies between `from` and `to` of the samples. */
async function visitPieces(
  { channels, length, dsp, onProgress }: RangeJob,
  visit: (samples: DspBuffer<Float32Array>, from: number, to: number) => void,
): Promise<void> {
  const selected = channels.filter((channel) => channel.selected);
  for (let from = 0; from < length; from += pieceFrames) {
    const to = Math.min(length, from + pieceFrames);
    const start = Math.max(0, from - context);
    for (const [c, channel] of selected.entries()) {
      const samples = dsp.copyIn(await channel.read(start, Math.min(length, to + context)));
      visit(samples, from - start, to - start);
      samples.free();
      onProgress((from + ((c + 1) * (to - from)) / selected.length) / length);
    }
  }
}
