import type { DspModule } from '../../engine/dsp';
import { RateConverter } from '../../engine/rate-converter';
import { AiffWriter } from '../formats/aiff-writer';
import type { AudioWriter, WriterOptions } from '../formats/audio-writer';
import { ByteSink, type TempFile } from '../formats/byte-sink';
import { encodeInThisThread } from '../formats/encode-piece';
import type { PieceEncoder } from '../formats/encoding-queue';
import { FlacWriter } from '../formats/flac-writer';
import { foreignOfKind } from '../formats/foreign-metadata';
import { Mp3Writer } from '../formats/mp3-writer';
import { M4aWriter, OpusWriter } from '../formats/platform-encoder';
import { dropGaplessInfo } from '../formats/tags';
import { WavWriter } from '../formats/wav-writer';
import type { ExportFormatId } from './export-formats';
import type { ExportJob } from './export-messages';

/** Source frames that are requested and encoded at a time. */
const blockFrames = 65536;
const prefetchedBlocks = 4;

/**
 * Requests source frames, as one array per channel that the export may overwrite. `used` contains the arrays of an
 * earlier block for reuse.
 */
export type ReadSource = (
  at: number,
  frames: number,
  used: Float32Array<ArrayBuffer>[],
) => Promise<Float32Array<ArrayBuffer>[]>;

interface ExportControls {
  /** From 0 to 1. */
  onProgress?(fraction: number): void;
  encoder?: PieceEncoder;
  tempFile?: TempFile;
}

type OpenWriter = (options: WriterOptions, dsp: DspModule | null, encoder: PieceEncoder) => AudioWriter;

const writers: Record<ExportFormatId, OpenWriter> = {
  wav: (options, _, encoder) => new WavWriter(options, encoder),
  aiff: (options, _, encoder) => new AiffWriter(options, encoder),
  flac: (options, dsp, encoder) => new FlacWriter(options, dsp, encoder),
  mp3: (options) => new Mp3Writer(options),
  opus: (options) => new OpusWriter(options),
  m4a: (options) => new M4aWriter(options),
};

/**
 * Encodes a file of any length in blocks. Without the DSP module, FLAC and resampling fail. Without a temporary file,
 * the whole file may be kept in memory.
 */
export async function runExport(
  job: ExportJob,
  dsp: DspModule | null,
  read: ReadSource,
  { onProgress, encoder = encodeInThisThread(dsp), tempFile }: ExportControls = {},
): Promise<Blob> {
  const { options, sourceRate } = job;
  const { sampleRate, channels: count } = options;
  const converted = Math.round((job.frames * sampleRate) / sourceRate);
  const { first, frames } = job.trim ?? { first: 0, frames: converted };
  const markers = options.markers ? job.markers : [];
  const meta = options.meta ? job.meta : {};
  const foreign = options.meta
    ? dropGaplessInfo(job.foreign ?? [])
    : foreignOfKind(job.foreign, 'channel-mask');
  const sink = new ByteSink(tempFile);
  const writerOptions = { ...options, frames, sourceRate, markers, meta, foreign, sink };
  const writer = writers[options.format](writerOptions, dsp, encoder);
  let converter: RateConverter | null = null;
  let framesToSkip = first;
  let framesLeft = frames;
  /** Trims the resampled audio to exactly the length that the header declares. */
  const write = async (channels: readonly Float32Array[]) => {
    const skipped = Math.min(framesToSkip, channels[0].length);
    framesToSkip -= skipped;
    const taken = Math.min(framesLeft, channels[0].length - skipped);
    framesLeft -= taken;
    if (taken === 0) return;
    await writer.write(skipped > 0 ? channels.map((samples) => samples.subarray(skipped)) : channels, taken);
  };
  try {
    if (sampleRate !== sourceRate) {
      converter = new RateConverter(dsp, count, sourceRate, sampleRate, job.resampler);
    }
    await writer.init?.();
    let done = 0;
    for await (const block of prefetchBlocks(job.frames, read)) {
      const channels = fitChannelCount(block, count);
      await write(converter?.process(channels) ?? channels);
      done += block[0].length;
      onProgress?.(Math.min(0.99, done / job.frames));
    }
    if (converter) await write(converter.flush());
    while (framesLeft > 0) await write(Array(count).fill(new Float32Array(blockFrames)));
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

/** Reads the source in blocks, and prefetches the next ones while one is encoded, since the page may be busy. */
async function* prefetchBlocks(frames: number, read: ReadSource): AsyncGenerator<Float32Array[]> {
  const pending: ReturnType<ReadSource>[] = [];
  let at = 0;
  const fetch = (used: Float32Array<ArrayBuffer>[] = []) => {
    if (at >= frames) return;
    const block = read(at, Math.min(blockFrames, frames - at), used);
    // The rejection is handled when the block is awaited. Later blocks never are.
    block.catch(() => {});
    pending.push(block);
    at += blockFrames;
  };
  for (let i = 0; i < prefetchedBlocks; i++) fetch();
  while (pending.length > 0) {
    const block = await pending.shift()!;
    yield block;
    fetch(block);
  }
}

/** Converts the number of channels: mono is the average of all, and missing channels repeat the last one. */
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
