import { type SampleBlock, SampleChannel } from '../../audio/samples';
import type { AudioState } from '../../audio/state';
import { createYielder } from '../../core/yielder';
import type { OriginFile } from '../origin/origin-files';

/** Samples one after the other in one of the files: its place in the list, and frames. */
type Run = readonly [file: number, at: number, length: number];

/** How a document's samples lie in files of 32-bit floats. */
export interface SampleLayout {
  readonly files: readonly string[];
  /** A channel each. */
  readonly runs: readonly (readonly Run[])[];
}

interface Place {
  readonly file: string;
  readonly at: number;
}

const bytesPerSample = Float32Array.BYTES_PER_ELEMENT;

/** What may lie in the files that nothing needs any more, before all is written anew. */
const mostWaste = 2;
const readFrames = 2 ** 22;
const joinedFrames = 2 ** 18;

/**
 * Which blocks of samples a copy has on the disk. Blocks never change, so each is written once: what an edit costs is
 * what it made.
 */
export class SampleFiles {
  readonly #key: string;
  /** Weak, so that audio which the document has done with leaves the memory. */
  #places = new WeakMap<SampleBlock, Place>();
  /** The samples that each file holds. */
  #lengths = new Map<string, number>();
  #count = 0;

  constructor(key: string) {
    this.#key = key;
  }

  /** Writes what is not there yet, as one new file, and tells where everything is. */
  async add(
    { channels }: AudioState,
    write: (name: string, fill: (file: OriginFile) => Promise<unknown>) => Promise<void>,
  ): Promise<SampleLayout> {
    const blocks = blocksOf(channels);
    const needed = sum(blocks, ({ data }) => data.length);
    if (sum(this.#lengths.values(), (length) => length) > mostWaste * needed) this.#places = new WeakMap();
    const fresh = [...blocks].filter((block) => !this.#placeOf(block));
    if (fresh.length > 0) {
      const file = `${this.#key}.${++this.#count}`;
      await write(file, (stream) => writeBlocks(stream, fresh));
      let at = 0;
      for (const block of fresh) {
        this.#places.set(block, { file, at });
        at += block.data.length;
      }
      this.#lengths.set(file, at);
    }
    return this.#layOut(channels);
  }

  /** Forgets the files that a layout does without, and names them. */
  forgetUnused({ files }: SampleLayout): string[] {
    const unused = [...this.#lengths.keys()].filter((file) => !files.includes(file));
    for (const file of unused) this.#lengths.delete(file);
    return unused;
  }

  /** The bytes that a state would add. */
  bytesFor({ channels }: AudioState): number {
    const fresh = [...blocksOf(channels)].filter((block) => !this.#placeOf(block));
    return bytesPerSample * sum(fresh, ({ data }) => data.length);
  }

  #placeOf(block: SampleBlock): Place | undefined {
    const place = this.#places.get(block);
    return place && this.#lengths.has(place.file) ? place : undefined;
  }

  #layOut(channels: readonly SampleChannel[]): SampleLayout {
    const files: string[] = [];
    const runs = channels.map(({ pieces }) => {
      const found: Run[] = [];
      for (const { block, offset, length } of pieces) {
        const place = this.#places.get(block)!;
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

/** Reads the channels of a layout back, in parts, since no browser reads a long recording in one go. */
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

/** Writes the samples of all blocks, one after the other. Small ones go together: each write takes its time. */
async function writeBlocks(file: OriginFile, blocks: readonly SampleBlock[]): Promise<void> {
  let joined = new Float32Array(joinedFrames);
  let used = 0;
  const pace = createYielder();
  const send = async () => {
    [joined] = await file.write([joined.subarray(0, used)]);
    used = 0;
    await pace();
  };
  for (const { data } of blocks) {
    for (let at = 0; at < data.length; ) {
      const samples = data.subarray(at, at + joinedFrames - used);
      joined.set(samples, used);
      used += samples.length;
      at += samples.length;
      if (used === joinedFrames) await send();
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
