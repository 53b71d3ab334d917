import { dbToGain, gainToDb } from '../../core/decibels';
import type { DspBuffer } from '../../engine/dsp';
import {
  type ClickCurves,
  type ClickSearchValues,
  classifyClick,
  clickContextSamples,
  clickCoreWidth,
  clickDetectLevel,
  clickMargin,
  clickMaxRun,
  clickStrength,
  windowPowerDb,
} from '../clicks';
import { pieceFrames, readPieces } from '../pieces';
import type { EffectJob, RangeChannel, RangeJob } from '../range-job';

type ClickSizes = Pick<ClickSearchValues, 'runSize' | 'bigPops' | 'oversample' | 'passes'>;

const mostClicks = 32768;

/** Has all clicks found, and repairs those that the curves choose. Each pass finds what the one before laid bare. */
export async function eliminateClicks(job: EffectJob<ClickSizes & ClickCurves>): Promise<void> {
  const { values, dsp } = job;
  const ratio = clickDetectLevel(values);
  const longest = clickMaxRun(values);
  const oversample = values.oversample / 100;
  const found = dsp.floats(3 * mostClicks);

  const isToRepair = (samples: Float32Array, start: number, run: number, strength: number) => {
    const end = start + run;
    const db = windowPowerDb(samples, start - clickContextSamples, start, end, end + clickContextSamples);
    return classifyClick({ strength, db, core: clickCoreWidth(run, oversample) }, values) === 2;
  };
  const repair = ({ ptr, n, view }: DspBuffer<Float32Array>) => {
    const count = dsp.x.rs_click_detect(ptr, n, ratio, ratio, longest, oversample, found.ptr, mostClicks);
    const clicks = found.view().slice(0, 3 * Math.min(count, mostClicks));
    let repaired = 0;
    for (let i = 0; i < clicks.length; i += 3) {
      const [start, run, strength] = [clicks[i], clicks[i + 1], clickStrength(clicks[i + 2])];
      // The level is that of the samples as they are by now, with the clicks before this one gone.
      if (!isToRepair(view(), start, run, strength)) continue;
      repaired += dsp.x.rs_mend_click(ptr, n, start, run, clickMargin(run, clickCoreWidth(run, oversample)));
    }
    return repaired;
  };
  await repairPieces(job, (samples) => {
    for (let pass = 0; pass < values.passes; pass++) if (repair(samples) === 0) break;
  });
}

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

/** Has each channel repaired in place, piece by piece. */
function repairPieces(job: RangeJob, repair: (samples: DspBuffer<Float32Array>) => void): Promise<void> {
  return visitPieces(job, (samples, from, to, channel) => {
    repair(samples);
    channel.write(samples.view().subarray(from, to));
  });
}

/** Hands on each channel piece by piece, which lies between `from` and `to` of the samples. */
async function visitPieces(
  { channels, length, dsp, onProgress }: RangeJob,
  visit: (samples: DspBuffer<Float32Array>, from: number, to: number, channel: RangeChannel) => void,
): Promise<void> {
  const selected = channels.filter((channel) => channel.selected);
  for (let from = 0; from < length; from += pieceFrames) {
    const to = Math.min(length, from + pieceFrames);
    const start = Math.max(0, from - context);
    for (const [c, channel] of selected.entries()) {
      const samples = dsp.copyIn(await channel.read(start, Math.min(length, to + context)));
      visit(samples, from - start, to - start, channel);
      samples.free();
      onProgress((from + ((c + 1) * (to - from)) / selected.length) / length);
    }
  }
}
