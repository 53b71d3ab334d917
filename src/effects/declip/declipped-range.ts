import { dbToGain } from '../../core/decibels';
import { type DetectedRange, type Detection, mergeDetections } from '../detections';
import { pieceFrames, readPieces } from '../pieces';
import type { EffectJob, RangeChannel, RangeJob } from '../range-job';
import { findRepairRanges } from '../repair-ranges';
import { RepairedChannel } from '../repaired-channel';
import { type DeclipSettings, declipContext, declipSamples, headroomGainDb } from './declip-samples';
import { type ClippingSettings, clippingContext, clippingLevel, findClippedRuns } from './find-clipping';

interface DeclipValues extends Omit<DeclipSettings, 'level'> {
  readonly gain: number;
  readonly tolerance: number;
}

/**
 * Restores peaks that were clipped near the highest level of a range, and lowers the range to make headroom for them.
 */
export async function declipRange(job: EffectJob<DeclipValues>): Promise<void> {
  const { gain, tolerance, ...settings } = job.values;
  const selected = job.channels.filter((channel) => channel.selected);
  const progressPart = (from: number, share: number) => (done: number) => job.onProgress(from + share * done);
  const peak = await findPeak(selected, job, progressPart(0, 0.1));
  const declip = { ...settings, level: clippingLevel(peak, tolerance) };
  const channels = selected.map((channel) => new RepairedChannel(channel, job.length));
  const clips = peak > 0 ? await findClipping(channels, job, declip, progressPart(0.1, 0.2)) : [];
  const restoredPeak = await restorePeaks(channels, clips, job, declip, progressPart(0.3, 0.6));
  const gainDb = peak > 0 ? headroomGainDb(gain, restoredPeak) : 0;
  for (const [c, channel] of channels.entries()) {
    if (gainDb === 0) await channel.write(true);
    else await writeAttenuated(selected[c], channel, job.length, dbToGain(gainDb));
    progressPart(0.9, 0.1)((c + 1) / channels.length);
  }
}

type Progress = (done: number) => void;

async function findPeak(
  channels: readonly RangeChannel[],
  { length, dsp }: RangeJob,
  onProgress: Progress,
): Promise<number> {
  let peak = 0;
  for await (const { samples, to } of readPieces(channels, length)) {
    for (const piece of samples) peak = Math.max(peak, dsp.peaks(piece, piece.length)[0]);
    onProgress(to / length);
  }
  return peak;
}

async function findClipping(
  channels: readonly RepairedChannel[],
  { length }: RangeJob,
  settings: ClippingSettings,
  onProgress: Progress,
): Promise<DetectedRange[]> {
  const detections: Detection[] = [];
  for (let from = 0; from < length; from += pieceFrames) {
    const to = Math.min(length, from + pieceFrames);
    const first = Math.max(0, from - clippingContext);
    for (const [channel, audio] of channels.entries()) {
      const found = findClippedRuns(
        await audio.readOriginal(first, Math.min(length, to + clippingContext)),
        settings,
      );
      for (let i = 0; i < found.length; i += 2) {
        const start = first + found[i];
        if (start < from || start >= to) continue;
        detections.push({ channel, start, end: start + found[i + 1], level: settings.level });
      }
    }
    onProgress(to / length);
  }
  return mergeDetections(detections);
}

/** Returns the highest restored peak. */
async function restorePeaks(
  channels: readonly RepairedChannel[],
  clips: readonly DetectedRange[],
  { length, dsp }: RangeJob,
  job: DeclipSettings,
  onProgress: Progress,
): Promise<number> {
  let highest = 0;
  for (const [c, channel] of channels.entries()) {
    const inChannel = clips.filter((clip) => clip.channels.includes(c));
    for (const { from, to, spans } of findRepairRanges(inChannel, length, declipContext)) {
      const restored = declipSamples(dsp, await channel.readOriginal(from, to), job);
      for (const [start, end] of spans) {
        const peak = restored.slice(start - from, end - from);
        for (const sample of peak) highest = Math.max(highest, Math.abs(sample));
        channel.repair(start, peak);
      }
      onProgress((c + to / length) / channels.length);
    }
  }
  return highest;
}

async function writeAttenuated(
  target: RangeChannel,
  repaired: RepairedChannel,
  length: number,
  factor: number,
): Promise<void> {
  for (let from = 0; from < length; from += pieceFrames) {
    const samples = await repaired.read(from, Math.min(length, from + pieceFrames));
    for (let i = 0; i < samples.length; i++) samples[i] *= factor;
    target.transfer(samples);
  }
}
