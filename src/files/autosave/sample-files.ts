import { type SampleBlock, SampleChannel } from '../../audio/samples';
import type { AudioState } from '../../audio/state';
import { createYielder } from '../../core/yielder';
import type { OriginFile } from '../origin/origin-files';

/** Contiguous samples in a file: the index of the file, and the start and length in frames. */
type Run = readonly [file: number, at: number, length: number];

/** The layout of a document's samples in files of 32-bit floats. */
export interface SampleLayout {
  readonly files: readonly string[];
  /** The runs of each channel. */
  readonly runs: readonly (readonly Run[])[];
}

interface FilePosition {
  readonly file: string;
  readonly at: number;
}

const bytesPerSample = Float32Array.BYTES_PER_ELEMENT;

/** If the files contain more than this multiple of the needed samples, all are written again. */
const maxUnusedRatio = 2;
const readFrames = 2 ** 22;
const writeBufferFrames = 2 ** 18;

/**
 * An incremental store of immutable sample blocks: each block is written once, so an edit only costs what it has
 * changed.
 */
export class SampleFiles {
  readonly #key: string;
  /** Weak, so that blocks can be garbage-collected once no document uses them. */
  #positions = new WeakMap<SampleBlock, FilePosition>();
  /** The number of samples in each file. */
  #lengths = new Map<string, number>();
  #count = 0;

  constructor(key: string) {
    this.#key = key;
  }

  /** Writes the missing blocks to one new file, and returns the layout of the state. */
  async add(
    { channels }: AudioState,
    write: (name: string, fill: (file: OriginFile) => Promise<unknown>) => Promise<void>,
  ): Promise<SampleLayout> {
    const blocks = blocksOf(channels);
    const needed = sum(blocks, ({ data }) => data.length);
    if (sum(this.#lengths.values(), (length) => length) > maxUnusedRatio * needed)
      this.#positions = new WeakMap();
    const fresh = [...blocks].filter((block) => !this.#positionOf(block));
    if (fresh.length > 0) {
      const file = `${this.#key}.${++this.#count}`;
      await write(file, (stream) => writeBlocks(stream, fresh));
      let at = 0;
      for (const block of fresh) {
        this.#positions.set(block, { file, at });
        at += block.data.length;
      }
      this.#lengths.set(file, at);
    }
    return this.#layoutOf(channels);
  }

  /** Forgets the files that a layout doesn't use, and returns their names. */
  forgetUnused({ files }: SampleLayout): string[] {
    const unused = [...this.#lengths.keys()].filter((file) => !files.includes(file));
    for (const file of unused) this.#lengths.delete(file);
    return unused;
  }

  /** Returns the size of the missing blocks of a state. */
  bytesFor({ channels }: AudioState): number {
    const fresh = [...blocksOf(channels)].filter((block) => !this.#positionOf(block));
    return bytesPerSample * sum(fresh, ({ data }) => data.length);
  }

  #positionOf(block: SampleBlock): FilePosition | undefined {
    const place = this.#positions.get(block);
    return place && this.#lengths.has(place.file) ? place : undefined;
  }

  #layoutOf(channels: readonly SampleChannel[]): SampleLayout {
    const files: string[] = [];
    const runs = channels.map(({ pieces }) => {
      const found: Run[] = [];
      for (const { block, offset, length } of pieces) {
        const place = this.#positions.get(block)!;
        if (!files.includes(place.file)) files.push(place.file);
        const file = files.indexOf(place.file);
        const at = place.at + offset;
        const last = found.at(-1);
        if (last && last[0] === file && last[1] + last[2] === at)
          found[found.length - 1] = [file, last[1], last[2] + length];
        else found.push([file, at, length]);
      }
      return found;
    });
    return { files, runs };
  }
}

/** Reads the channels of a layout in parts, since browsers fail to read a long recording at once. */
export async function readLayout(
  { files, runs }: SampleLayout,
  open: (name: string) => Promise<Blob>,
  report: (fraction: number) => void,
  signal: AbortSignal,
): Promise<SampleChannel[]> {
  const opened = await Promise.all(files.map(open));
  const total = sum(runs.flat(), ([, , length]) => length);
  let done = 0;
  const channels: SampleChannel[] = [];
  for (const channel of runs) {
    const parts: SampleChannel[] = [];
    for (const [file, at, length] of channel) {
      for (let start = 0; start < length; start += readFrames) {
        signal.throwIfAborted();
        report(done / total);
        const end = Math.min(length, start + readFrames);
        const bytes = opened[file].slice(bytesPerSample * (at + start), bytesPerSample * (at + end));
        parts.push(SampleChannel.fromSamples(new Float32Array(await bytes.arrayBuffer())));
        done += end - start;
      }
    }
    channels.push(SampleChannel.empty().concat(...parts));
  }
  return channels;
}

/** Writes the samples of all blocks in order. Combines small blocks, since each write has an overhead. */
async function writeBlocks(file: OriginFile, blocks: readonly SampleBlock[]): Promise<void> {
  let buffer = new Float32Array(writeBufferFrames);
  let used = 0;
  const pause = createYielder();
  const send = async () => {
    [buffer] = await file.write([buffer.subarray(0, used)]);
    used = 0;
    await pause();
  };
  for (const { data } of blocks) {
    for (let at = 0; at < data.length; ) {
      const samples = data.subarray(at, at + writeBufferFrames - used);
      buffer.set(samples, used);
      used += samples.length;
      at += samples.length;
      if (used === writeBufferFrames) await send();
    }
  }
  if (used > 0) await send();
}

export function blocksOf(channels: readonly SampleChannel[]): Set<SampleBlock> {
  return new Set(channels.flatMap(({ pieces }) => pieces.map(({ block }) => block)));
}

function sum<Item>(items: Iterable<Item>, measure: (item: Item) => number): number {
  let total = 0;
  for (const item of items) total += measure(item);
  return total;
}
