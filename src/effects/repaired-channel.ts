import type { RangeChannel } from './range-job';

type Samples = Float32Array<ArrayBuffer>;

/** The audio is written in blocks of so many frames. Blocks without a repair are shared with the original. */
const blockFrames = 65536;

/** A channel of a range with repairs overlaid on its original audio. */
export class RepairedChannel {
  readonly #channel: RangeChannel;
  readonly #length: number;
  /** The repairs by the index of their block. Later ones override earlier ones. */
  readonly #repairsByBlock = new Map<number, { readonly start: number; readonly samples: Samples }[]>();
  /**
   * The last block of original audio that was read. The next click is often in it, and each request to the page takes a
   * while.
   */
  #cached: { readonly from: number; readonly samples: Samples } = { from: 0, samples: new Float32Array() };

  constructor(channel: RangeChannel, length: number) {
    this.#channel = channel;
    this.#length = length;
  }

  async read(from: number, to: number): Promise<Samples> {
    const samples = await this.readOriginal(from, to);
    for (let i = Math.floor(from / blockFrames); i * blockFrames < to; i++) {
      for (const repair of this.#repairsByBlock.get(i) ?? []) {
        const first = Math.max(0, from - repair.start);
        const at = Math.max(0, repair.start - from);
        if (at < samples.length) samples.set(repair.samples.subarray(first, first + samples.length - at), at);
      }
    }
    return samples;
  }

  repair(start: number, samples: Samples): void {
    for (let from = start; from < start + samples.length; ) {
      const i = Math.floor(from / blockFrames);
      const to = Math.min(start + samples.length, (i + 1) * blockFrames);
      const part = { start: from, samples: samples.slice(from - start, to - start) };
      const others = this.#repairsByBlock.get(i);
      if (others) others.push(part);
      else this.#repairsByBlock.set(i, [part]);
      from = to;
    }
  }

  /** Writes the repaired audio, or else keeps all of the original. */
  async write(isRepaired: boolean): Promise<void> {
    let written = 0;
    for (const i of isRepaired ? [...this.#repairsByBlock.keys()].sort((a, b) => a - b) : []) {
      const from = i * blockFrames;
      if (from > written) this.#channel.keep(written, from);
      written = Math.min(this.#length, from + blockFrames);
      this.#channel.transfer(await this.read(from, written));
    }
    if (written < this.#length) this.#channel.keep(written, this.#length);
  }

  /** Reads the original audio, without repairs. */
  async readOriginal(from: number, to: number): Promise<Samples> {
    const last = this.#cached;
    if (from < last.from || to > last.from + last.samples.length) {
      const end = Math.min(this.#length, Math.max(to, from + blockFrames));
      this.#cached = { from, samples: await this.#channel.read(from, end) };
    }
    return this.#cached.samples.slice(from - this.#cached.from, to - this.#cached.from);
  }
}
