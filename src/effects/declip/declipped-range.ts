import { dbToGain } from '../../core/decibels';
import { type FoundPlace, type Hit, mergeHits } from '../hits';
import { pieceFrames, readPieces } from '../pieces';
import type { EffectJob, RangeChannel, RangeJob } from '../range-job';
import { findRepairRanges } from '../repair-ranges';
import { RepairedChannel } from '../repaired-channel';
import { type ClipDetection, clipContext, clipLevel, findClips } from './find-clips';
import { type DeclipJob, declipContext, restoreClips, roomForTops } from './restore-clips';

interface DeclipValues extends Omit<DeclipJob, 'level'> {
  readonly gain: number;
  readonly tolerance: number;
}

/** Restores what was cut off near the loudest sample of a range, and makes room for it. */
export async function declipRange(job: EffectJob<DeclipValues>): Promise<void> {
  const { gain, tolerance, ...how } = job.values;
  const selected = job.channels.filter((channel) => channel.selected);
  const part = (from: number, share: number) => (done: number) => job.onProgress(from + share * done);
  const peak = await findPeak(selected, job, part(0, 0.1));
  const declip = { ...how, level: clipLevel(peak, tolerance) };
  const channels = selected.map((channel) => new RepairedChannel(channel, job.length));
  const clips = peak > 0 ? await findAll(channels, job, declip, part(0.1, 0.2)) : [];
  const highest = await restoreAll(channels, clips, job, declip, part(0.3, 0.6));
  const change = peak > 0 ? roomForTops(gain, highest) : 0;
  for (const [c, channel] of channels.entries()) {
    if (change === 0) await channel.write(true);
    else await writeLowered(selected[c], channel, job.length, dbToGain(change));
    part(0.9, 0.1)((c + 1) / channels.length);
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

async function findAll(
  channels: readonly RepairedChannel[],
  { length }: RangeJob,
  detection: ClipDetection,
  onProgress: Progress,
): Promise<FoundPlace[]> {
  const hits: Hit[] = [];
  for (let from = 0; from < length; from += pieceFrames) {
    const to = Math.min(length, from + pieceFrames);
    const first = Math.max(0, from - clipContext);
    for (const [channel, audio] of channels.entries()) {
      const found = findClips(await audio.readOld(first, Math.min(length, to + clipContext)), detection);
      for (let i = 0; i < found.length; i += 2) {
        const start = first + found[i];
        if (start < from || start >= to) continue;
        hits.push({ channel, start, end: start + found[i + 1], level: detection.level });
      }
    }
    onProgress(to / length);
  }
  return mergeHits(hits);
}

/** Answers how high the restored tops reach. */
async function restoreAll(
  channels: readonly RepairedChannel[],
  clips: readonly FoundPlace[],
  { length, dsp }: RangeJob,
  job: DeclipJob,
  onProgress: Progress,
): Promise<number> {
  let highest = 0;
  for (const [c, channel] of channels.entries()) {
    const own = clips.filter((clip) => clip.channels.includes(c));
    for (const { from, to, places } of findRepairRanges(own, length, declipContext)) {
      const restored = restoreClips(dsp, await channel.readOld(from, to), job);
      for (const [start, end] of places) {
        const top = restored.slice(start - from, end - from);
        for (const sample of top) highest = Math.max(highest, Math.abs(sample));
        channel.repair(start, top);
      }
      onProgress((c + to / length) / channels.length);
    }
  }
  return highest;
}

async function writeLowered(
  target: RangeChannel,
  repaired: RepairedChannel,
  length: number,
  factor: number,
): Promise<void> {
  for (let from = 0; from < length; from += pieceFrames) {
    const samples = await repaired.read(from, Math.min(length, from + pieceFrames));
    for (let i = 0; i < samples.length; i++) samples[i] *= factor;
    target.give(samples);
  }
}
