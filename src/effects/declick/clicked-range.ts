import { type DetectedRange, type Detection, mergeClicks } from '../detections';
import { pieceFrames } from '../pieces';
import type { RangeJob } from '../range-job';
import { RepairedChannel } from '../repaired-channel';
import type { ClickSearch } from './click-search';
import { detectClicks, detectContext } from './detect-clicks';
import { fillContext } from './fill-gap';
import { type ClickedAudio, repairInPasses } from './passes';
import { repairClicks } from './repair-clicks';

/** Repairs the clicks of a range. Those that may be part of the sound stay. */
export async function declickRange(job: RangeJob, search: ClickSearch): Promise<void> {
  const { passes } = search;
  const range = new ClickedRange(job, search);
  const scanShare = 1 / (1 + passes);
  const clicks = await range.find(null, (done) => job.onProgress(done * scanShare));
  const removed = await repairInPasses(range, clicks, passes, (done) =>
    job.onProgress(scanShare + done * (1 - scanShare)),
  );
  await range.write(removed.size > 0);
  job.onProgress(1);
}

/** A range whose clicks are repaired in a thread. Only repaired blocks are held in memory until all passes are done. */
class ClickedRange implements ClickedAudio {
  readonly #job: RangeJob;
  readonly #search: ClickSearch;
  readonly #channels: readonly RepairedChannel[];

  constructor(job: RangeJob, search: ClickSearch) {
    this.#job = job;
    this.#search = search;
    this.#channels = job.channels
      .filter((channel) => channel.selected)
      .map((channel) => new RepairedChannel(channel, job.length));
  }

  async find(
    near: readonly DetectedRange[] | null,
    onProgress: (done: number) => void,
  ): Promise<readonly DetectedRange[]> {
    const { dsp, length } = this.#job;
    const { detector, measure, select } = this.#search;
    const detections: Detection[] = [];
    for (let from = 0; from < length; from += pieceFrames) {
      const to = Math.min(length, from + pieceFrames);
      if (near && !near.some(({ start, end }) => start < to && end > from)) continue;
      const first = Math.max(0, from - detectContext);
      for (const [channel, audio] of this.#channels.entries()) {
        const samples = await audio.read(first, Math.min(length, to + detectContext));
        const found = detectClicks(dsp, samples, detector);
        for (let i = 0; i < found.length; i += 3) {
          const [start, count, ratio] = found.subarray(i, i + 3);
          if (first + start < from || first + start >= to) continue;
          const measured = measure(ratio, samples, start, start + count);
          detections.push({ channel, start: first + start, end: first + start + count, ...measured });
        }
      }
      onProgress(to / length);
    }
    return select(mergeClicks(detections, 0, length));
  }

  async repair(
    clicks: readonly DetectedRange[],
    onProgress: (done: number) => void,
  ): Promise<readonly DetectedRange[]> {
    const changed: DetectedRange[] = [];
    for (const [i, click] of clicks.entries()) {
      if (await this.#repairOne(click)) changed.push(click);
      onProgress((i + 1) / clicks.length);
    }
    return changed;
  }

  /** Returns whether all channels in which the click was found have changed. */
  async #repairOne(click: DetectedRange): Promise<boolean> {
    const { dsp, length } = this.#job;
    const from = Math.max(0, click.start - fillContext);
    const to = Math.min(length, click.end + fillContext);
    const count = to - from;
    const [start, end] = [click.start - from, click.end - from];
    const before = await Promise.all(this.#channels.map((channel) => channel.read(from, to)));
    const buffer = dsp.floats(before.length * count);
    for (const [c, samples] of before.entries()) buffer.view().set(samples, c * count);
    const { oversample } = this.#search.detector;
    const clicks = [{ ...click, start, end }];
    repairClicks(dsp, buffer, { clicks, channelCount: before.length, oversample });
    const isChanged = before.map((samples, c) => {
      const repaired = buffer.view().slice(c * count + start, c * count + end);
      if (repaired.every((sample, i) => sample === samples[start + i])) return false;
      this.#channels[c].repair(click.start, repaired);
      return true;
    });
    buffer.free();
    return click.channels.every((channel) => isChanged[channel]);
  }

  /** Writes the repaired audio or, if no click was removed, the original. */
  async write(isRepaired: boolean): Promise<void> {
    for (const channel of this.#channels) await channel.write(isRepaired);
  }
}
