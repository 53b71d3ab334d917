import { type ClickSearchValues, clickDetectSettings } from '../clicks';
import { pieceFrames } from '../pieces';
import type { EffectJob, RangeChannel, RangeJob } from '../range-job';
import { type ClickDetection, detectClicks, detectContext } from './detect-clicks';
import { fillContext } from './fill-gap';
import { type FoundPlace, type Hit, mergeClicks } from './hits';
import { type ClickedAudio, repairInPasses } from './passes';
import { repairClicks } from './repair-clicks';

type Samples = Float32Array<ArrayBuffer>;

/** Repairs all clicks of a range that are surely none of its sound. */
export async function declick(job: EffectJob<ClickSearchValues>): Promise<void> {
  const { passes, ...detection } = clickDetectSettings(job.values);
  const range = new ClickedRange(job, detection);
  const scanned = 1 / (1 + passes);
  const clicks = await range.find(null, (done) => job.onProgress(done * scanned));
  const gone = await repairInPasses(range, clicks, passes, (done) =>
    job.onProgress(scanned + done * (1 - scanned)),
  );
  await range.write(gone.size > 0);
  job.onProgress(1);
}

/** Frames that are written anew where there is a repair among them. */
const writtenFrames = 65536;

/** A range on its way through a thread. It keeps no more of it than what has been repaired. */
class ClickedRange implements ClickedAudio {
  readonly #job: RangeJob;
  readonly #detection: ClickDetection;
  readonly #channels: readonly RepairedChannel[];

  constructor(job: RangeJob, detection: ClickDetection) {
    this.#job = job;
    this.#detection = detection;
    this.#channels = job.channels
      .filter((channel) => channel.selected)
      .map((channel) => new RepairedChannel(channel, job.length));
  }

  async find(
    near: readonly FoundPlace[] | null,
    onProgress: (done: number) => void,
  ): Promise<readonly FoundPlace[]> {
    const { dsp, length } = this.#job;
    const hits: Hit[] = [];
    for (let from = 0; from < length; from += pieceFrames) {
      const to = Math.min(length, from + pieceFrames);
      if (near && !near.some(({ start, end }) => start < to && end > from)) continue;
      const first = Math.max(0, from - detectContext);
      for (const [channel, audio] of this.#channels.entries()) {
        const samples = await audio.read(first, Math.min(length, to + detectContext));
        const found = detectClicks(dsp, samples, this.#detection);
        for (let i = 0; i < found.length; i += 3) {
          const start = first + found[i];
          if (start < from || start >= to) continue;
          const end = start + found[i + 1];
          hits.push({ channel, start, end, level: found[i + 2] / this.#detection.k });
        }
      }
      onProgress(to / length);
    }
    return mergeClicks(hits, 0, length);
  }

  async repair(
    clicks: readonly FoundPlace[],
    onProgress: (done: number) => void,
  ): Promise<readonly FoundPlace[]> {
    const changed: FoundPlace[] = [];
    for (const [i, click] of clicks.entries()) {
      if (await this.#repairOne(click)) changed.push(click);
      onProgress((i + 1) / clicks.length);
    }
    return changed;
  }

  /** Answers whether that has changed all channels in which the click was found. */
  async #repairOne(click: FoundPlace): Promise<boolean> {
    const { dsp, length } = this.#job;
    const from = Math.max(0, click.start - fillContext);
    const to = Math.min(length, click.end + fillContext);
    const count = to - from;
    const [start, end] = [click.start - from, click.end - from];
    const before = await Promise.all(this.#channels.map((channel) => channel.read(from, to)));
    const buffer = dsp.floats(before.length * count);
    for (const [c, samples] of before.entries()) buffer.view().set(samples, c * count);
    const clicks = [{ ...click, start, end }];
    repairClicks(dsp, buffer, {
      clicks,
      channelCount: before.length,
      oversample: this.#detection.oversample,
    });
    const isChanged = before.map((samples, c) => {
      const repaired = buffer.view().slice(c * count + start, c * count + end);
      if (repaired.every((sample, i) => sample === samples[start + i])) return false;
      this.#channels[c].repair(click.start, repaired);
      return true;
    });
    buffer.free();
    return click.channels.every((channel) => isChanged[channel]);
  }

  /** Gives the range its new audio. Where nothing is gone for good, all stays as it was. */
  async write(isRepaired: boolean): Promise<void> {
    for (const channel of this.#channels) await channel.write(isRepaired);
  }
}

/** A channel with its repairs on top. */
class RepairedChannel {
  readonly #channel: RangeChannel;
  readonly #length: number;
  /** By the number of the stretch that they lie in, the latest last. */
  readonly #repairs = new Map<number, { readonly start: number; readonly samples: Samples }[]>();
  /** What was read last of the old audio: the next click is often in there, and each way to the page takes a while. */
  #old: { readonly from: number; readonly samples: Samples } = { from: 0, samples: new Float32Array() };

  constructor(channel: RangeChannel, length: number) {
    this.#channel = channel;
    this.#length = length;
  }

  async read(from: number, to: number): Promise<Samples> {
    const samples = await this.#readOld(from, to);
    for (let i = Math.floor(from / writtenFrames); i * writtenFrames < to; i++) {
      for (const repair of this.#repairs.get(i) ?? []) {
        const first = Math.max(0, from - repair.start);
        const at = Math.max(0, repair.start - from);
        if (at < samples.length) samples.set(repair.samples.subarray(first, first + samples.length - at), at);
      }
    }
    return samples;
  }

  repair(start: number, samples: Samples): void {
    for (let from = start; from < start + samples.length; ) {
      const i = Math.floor(from / writtenFrames);
      const to = Math.min(start + samples.length, (i + 1) * writtenFrames);
      const part = { start: from, samples: samples.slice(from - start, to - start) };
      const others = this.#repairs.get(i);
      if (others) others.push(part);
      else this.#repairs.set(i, [part]);
      from = to;
    }
  }

  async write(isRepaired: boolean): Promise<void> {
    let kept = 0;
    for (const i of isRepaired ? [...this.#repairs.keys()].sort((a, b) => a - b) : []) {
      const from = i * writtenFrames;
      if (from > kept) this.#channel.keep(kept, from);
      kept = Math.min(this.#length, from + writtenFrames);
      this.#channel.give(await this.read(from, kept));
    }
    if (kept < this.#length) this.#channel.keep(kept, this.#length);
  }

  async #readOld(from: number, to: number): Promise<Samples> {
    const last = this.#old;
    if (from < last.from || to > last.from + last.samples.length) {
      const end = Math.min(this.#length, Math.max(to, from + writtenFrames));
      this.#old = { from, samples: await this.#channel.read(from, end) };
    }
    return this.#old.samples.slice(from - this.#old.from, to - this.#old.from);
  }
}
