import type { RangeChannel } from './range-job';

type Samples = Float32Array<ArrayBuffer>;

/** Frames that are written anew where there is a repair among them. */
const writtenFrames = 65536;

/** A channel of a range with repairs on top of its old audio. */
export class RepairedChannel {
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
    const samples = await this.readOld(from, to);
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

  /** Gives the range its new audio, or all of the old one. */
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

  /** The old audio, without repairs. */
  async readOld(from: number, to: number): Promise<Samples> {
    const last = this.#old;
    if (from < last.from || to > last.from + last.samples.length) {
      const end = Math.min(this.#length, Math.max(to, from + writtenFrames));
      this.#old = { from, samples: await this.#channel.read(from, end) };
    }
    return this.#old.samples.slice(from - this.#old.from, to - this.#old.from);
  }
}
