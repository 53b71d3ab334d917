import type { SampleChannel } from '../../audio/samples';
import type { MetadataRecord } from '../../audio/state';
import { moveTimeReference } from '../../audio/time-reference';
import { compileDspModule } from '../../engine/dsp';
import { getResamplerSettings } from '../../engine/resampler-settings';
import { runInThread } from '../../engine/threads/thread';
import { transfer } from '../../engine/threads/thread-protocol';
import type { MarkerData } from '../formats/decoded-audio';
import { arraysToTransfer } from '../formats/encoding-queue';
import type { ForeignMetadata } from '../formats/foreign-metadata';
import { QuotaError } from '../quota-error';
import type { ExportJob, ExportProtocol } from './export-messages';
import { type ExportOptions, normalizeExportOptions } from './export-options';
import { resampleSpan } from './resample-span';
import { deleteTempFile, reserveTempFile, retainTempFile } from './temp-files';

/** Audio to encode. By default, all of it. */
export interface ExportSource {
  readonly channels: readonly Pick<SampleChannel, 'length' | 'read'>[];
  readonly sampleRate: number;
  readonly start?: number;
  readonly end?: number;
  readonly markers?: readonly MarkerData[];
  readonly meta?: MetadataRecord;
  /** Foreign metadata of the original file. */
  readonly foreign?: readonly ForeignMetadata[];
}

export interface EncodeControls {
  /** From 0 to 1. */
  onProgress?(fraction: number): void;
  signal?: AbortSignal;
}

/** The time that a terminated thread may still lock its temporary file. */
const threadEndMs = 1000;

/**
 * Encodes audio in a worker, which requests the samples in blocks. A long file is written to a temporary file instead
 * of memory. Aborting terminates the worker and rejects with a cancellation.
 */
export async function encodeAudio(
  source: ExportSource,
  wanted: ExportOptions,
  { onProgress, signal }: EncodeControls = {},
): Promise<Blob> {
  const { channels, sampleRate: sourceRate, meta = {}, foreign, start = 0 } = source;
  const { options } = normalizeExportOptions(wanted.format, wanted);
  const end = Math.max(start, source.end ?? channels[0].length);
  const trim =
    options.sampleRate === sourceRate
      ? undefined
      : resampleSpan([start, end], channels[0].length, sourceRate, options.sampleRate);
  const read = trim ?? { start, end };
  const frames = read.end - read.start;
  // No format is larger than 32-bit floats.
  const tempFile = await reserveTempFile(frames * options.channels * Float32Array.BYTES_PER_ELEMENT);
  const job: ExportJob = {
    options,
    sourceRate,
    frames,
    trim,
    markers: rescaleMarkers(source, options.sampleRate),
    meta: moveTimeReference(meta, sourceRate, options.sampleRate, start),
    foreign,
    resampler: getResamplerSettings(),
    tempFile,
  };
  const module = await compileDspModule().catch(() => null);
  const readBlock = ({ at, n, used }: Extract<ExportProtocol['part'], { type: 'need' }>) => {
    const block = channels.map((channel, index) => {
      const samples = used[index] ?? new Float32Array(n);
      channel.read(read.start + at, samples, 0, n);
      return samples;
    });
    return transfer(block, block);
  };
  const { encoderThreads, startExportWorker } = await import('./export-threads');
  const encode = async ({ piece }: Extract<ExportProtocol['part'], { type: 'encode' }>) => {
    const request = transfer({ module, piece }, arraysToTransfer(piece));
    const encoded = await encoderThreads.run(request, { signal, failure: 'Export failed.' });
    return transfer(encoded, arraysToTransfer(encoded));
  };
  try {
    const file = await runInThread<ExportProtocol>(
      startExportWorker,
      { module, job },
      {
        signal,
        failure: 'Export failed.',
        onPart(part) {
          if (part.type === 'need') return readBlock(part);
          if (part.type === 'encode') return encode(part);
          onProgress?.(part.fraction);
        },
      },
    );
    await checkReadable(file);
    if (tempFile) retainTempFile(file, tempFile);
    return file;
  } catch (error) {
    if (tempFile) void deleteTempFile(tempFile, threadEndMs);
    throw error;
  }
}

/** If a browser runs out of space for a blob, it drops the data, and only reading the blob reveals that. */
async function checkReadable(file: Blob): Promise<void> {
  try {
    await file.slice(-1).arrayBuffer();
  } catch {
    throw new QuotaError(file.size);
  }
}

/**
 * Returns the markers within the exported range, with positions in the file. Includes a marker at the very end of the
 * audio.
 */
export function rescaleMarkers(
  { channels, sampleRate, markers = [], start = 0, end = channels[0].length }: ExportSource,
  targetRate: number,
): MarkerData[] {
  const scale = (frames: number) => Math.round((frames * targetRate) / sampleRate);
  const endsWithAudio = end >= channels[0].length;
  return markers
    .filter(
      (marker) => marker.start >= start && (marker.start < end || (endsWithAudio && marker.start === end)),
    )
    .map((marker) => ({
      ...marker,
      start: scale(marker.start) - scale(start),
      duration: scale(Math.min(marker.duration, end - marker.start)),
    }));
}
