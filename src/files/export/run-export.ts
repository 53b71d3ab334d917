import type { DspModule } from '../../engine/dsp';
import { RateConverter } from '../../engine/rate-converter';
import { AiffWriter } from '../formats/aiff-writer';
import type { AudioWriter, WriterOptions } from '../formats/audio-writer';
import { ByteSink, type Draft } from '../formats/byte-sink';
import { FlacWriter } from '../formats/flac-writer';
import { partsAt } from '../formats/foreign-parts';
import { Mp3Writer } from '../formats/mp3-writer';
import { packHere } from '../formats/pack-piece';
import { M4aWriter, OpusWriter } from '../formats/platform-encoder';
import type { Packer } from '../formats/sound-piece';
import { WavWriter } from '../formats/wav-writer';
import type { ExportFormatId } from './export-formats';
import type { ExportJob } from './export-messages';

/** Source frames that are fetched and encoded at a time. */
const blockFrames = 65536;
const blocksAhead = 4;

/**
 * Fetches source frames, every channel in an array of its own that the export may write to. `used` holds the
 * arrays of an earlier block, which may be filled again.
 */
export type ReadSource = (
  at: number,
  frames: number,
  used: Float32Array<ArrayBuffer>[],
) => Promise<Float32Array<ArrayBuffer>[]>;

interface ExportHelp {
  /** From 0 to 1. */
  onProgress?(fraction: number): void;
  packer?: Packer;
  draft?: Draft;
}

type OpenWriter = (options: WriterOptions, dsp: DspModule | null, packer: Packer) => AudioWriter;

const writers: Record<ExportFormatId, OpenWriter> = {
  wav: (options, _, packer) => new WavWriter(options, packer),
  aiff: (options, _, packer) => new AiffWriter(options, packer),
  flac: (options, dsp, packer) => new FlacWriter(options, dsp, packer),
  mp3: (options) => new Mp3Writer(options),
  opus: (options) => new OpusWriter(options),
  m4a: (options) => new M4aWriter(options),
};

/**
 * Encodes a file block by block, however long it is. Without the DSP module there is no FLAC and no change of
 * the sample rate, and without a draft the whole file may lie in the memory.
 */
export async function runExport(
  job: ExportJob,
  dsp: DspModule | null,
  read: ReadSource,
  { onProgress, packer = packHere(dsp), draft }: ExportHelp = {},
): Promise<Blob> {
  const { options, sourceRate } = job;
  const { sampleRate, channels: count } = options;
  const converted = Math.round((job.frames * sampleRate) / sourceRate);
  const { first, frames } = job.taken ?? { first: 0, frames: converted };
  const markers = options.markers ? job.markers : [];
  const meta = options.meta ? job.meta : {};
  const foreign = options.meta ? job.foreign : partsAt(job.foreign, 'speakers');
  const sink = new ByteSink(draft);
  const writerOptions = { ...options, frames, sourceRate, markers, meta, foreign, sink };
  const writer = writers[options.format](writerOptions, dsp, packer);
  let converter: RateConverter | null = null;
  let before = first;
  let left = frames;
  /** The file gets exactly the frames that its header announces. */
  const write = async (channels: readonly Float32Array[]) => {
    const skipped = Math.min(before, channels[0].length);
    before -= skipped;
    const taken = Math.min(left, channels[0].length - skipped);
    left -= taken;
    if (taken === 0) return;
    await writer.write(skipped > 0 ? channels.map((samples) => samples.subarray(skipped)) : channels, taken);
  };
  try {
    if (sampleRate !== sourceRate) {
      converter = new RateConverter(dsp, count, sourceRate, sampleRate, job.resampler);
    }
    await writer.init?.();
    let done = 0;
    for await (const block of readAhead(job.frames, read)) {
      const channels = fitChannelCount(block, count);
      await write(converter?.process(channels) ?? channels);
      done += block[0].length;
      onProgress?.(Math.min(0.99, done / job.frames));
    }
    if (converter) await write(converter.flush());
    while (left > 0) await write(Array(count).fill(new Float32Array(blockFrames)));
    const file = await writer.finish();
    onProgress?.(1);
    return file;
  } catch (error) {
    writer.abort?.();
    throw error;
  } finally {
    converter?.free();
  }
}

/** The source from start to end. The next blocks are on their way while one is encoded, also where the page is busy. */
async function* readAhead(frames: number, read: ReadSource): AsyncGenerator<Float32Array[]> {
  const coming: ReturnType<ReadSource>[] = [];
  let at = 0;
  const fetch = (used: Float32Array<ArrayBuffer>[] = []) => {
    if (at >= frames) return;
    const block = read(at, Math.min(blockFrames, frames - at), used);
    // Whoever takes the block hears of the failure. Those after it are never taken.
    block.catch(() => {});
    coming.push(block);
    at += blockFrames;
  };
  for (let i = 0; i < blocksAhead; i++) fetch();
  while (coming.length > 0) {
    const block = await coming.shift()!;
    yield block;
    fetch(block);
  }
}

/** One channel becomes the average of all; of more, each takes its own, and those that are missing the last. */
function fitChannelCount(channels: Float32Array[], count: number): Float32Array[] {
  if (count > 1 || channels.length === 1) {
    return Array.from({ length: count }, (_, i) => channels[Math.min(i, channels.length - 1)]);
  }
  const [mix] = channels;
  for (let i = 0; i < mix.length; i++) {
    let sum = 0;
    for (const channel of channels) sum += channel[i];
    mix[i] = sum / channels.length;
  }
  return [mix];
}
