import type { SampleChannel } from '../../audio/samples';
import type { MetadataRecord } from '../../audio/state';
import { moveTimeReference } from '../../audio/time-reference';
import { compileDspModule } from '../../engine/dsp';
import { getResamplerSettings } from '../../engine/resampler-settings';
import { runInThread } from '../../engine/threads/thread';
import { transfer } from '../../engine/threads/thread-protocol';
import type { MarkerData } from '../formats/decoded-audio';
import type { ForeignPart } from '../formats/foreign-parts';
import { arraysOf } from '../formats/sound-piece';
import { QuotaError } from '../quota-error';
import { convertedSpan } from './converted-span';
import { claimDraft, keepDraft, removeDraft } from './drafts';
import type { ExportJob, ExportProtocol } from './export-messages';
import { type ExportOptions, normalizeExportOptions } from './export-options';

/** Audio to encode, and the part of it that is wanted: all of it unless told otherwise. */
export interface ExportSource {
  readonly channels: readonly Pick<SampleChannel, 'length' | 'read'>[];
  readonly sampleRate: number;
  readonly start?: number;
  readonly end?: number;
  readonly markers?: readonly MarkerData[];
  readonly meta?: MetadataRecord;
  /** Parts of the file that the audio came from. */
  readonly foreign?: readonly ForeignPart[];
}

export interface EncodeControls {
  /** From 0 to 1. */
  onProgress?(fraction: number): void;
  signal?: AbortSignal;
}

/** How long a thread that was ended may still hold its draft. */
const threadEndMs = 1000;

/**
 * Encodes audio as a file, in a worker of its own that fetches the samples as it goes. A long one lies on the disk, and not
 * in the memory, until it is stored. Aborting ends the worker at once and rejects with a cancellation.
 */
export async function encodeAudio(
  source: ExportSource,
  wanted: ExportOptions,
  { onProgress, signal }: EncodeControls = {},
): Promise<Blob> {
  const { channels, sampleRate: sourceRate, meta = {}, foreign, start = 0 } = source;
  const { options } = normalizeExportOptions(wanted.format, wanted);
  const end = Math.max(start, source.end ?? channels[0].length);
  const taken =
    options.sampleRate === sourceRate
      ? undefined
      : convertedSpan([start, end], channels[0].length, sourceRate, options.sampleRate);
  const read = taken ?? { start, end };
  const frames = read.end - read.start;
  // No format takes more than the samples as they are.
  const draft = await claimDraft(frames * options.channels * Float32Array.BYTES_PER_ELEMENT);
  const job: ExportJob = {
    options,
    sourceRate,
    frames,
    taken,
    markers: rescaleMarkers(source, options.sampleRate),
    meta: moveTimeReference(meta, sourceRate, options.sampleRate, start),
    foreign,
    resampler: getResamplerSettings(),
    draft,
  };
  const module = await compileDspModule().catch(() => null);
  const supply = ({ at, n, used }: Extract<ExportProtocol['part'], { type: 'need' }>) => {
    const block = channels.map((channel, index) => {
      const samples = used[index] ?? new Float32Array(n);
      channel.read(read.start + at, samples, 0, n);
      return samples;
    });
    return transfer(block, block);
  };
  const { packers, startExportWorker } = await import('./export-threads');
  const pack = async ({ piece }: Extract<ExportProtocol['part'], { type: 'pack' }>) => {
    const request = transfer({ module, piece }, arraysOf(piece));
    const packed = await packers.run(request, { signal, failure: 'Export failed.' });
    return transfer(packed, arraysOf(packed));
  };
  try {
    const file = await runInThread<ExportProtocol>(
      startExportWorker,
      { module, job },
      {
        signal,
        failure: 'Export failed.',
        onPart(part) {
          if (part.type === 'need') return supply(part);
          if (part.type === 'pack') return pack(part);
          onProgress?.(part.fraction);
        },
      },
    );
    await checkReadable(file);
    if (draft) keepDraft(file, draft);
    return file;
  } catch (error) {
    if (draft) void removeDraft(draft, threadEndMs);
    throw error;
  }
}

/** A browser that runs out of room for a file drops its bytes, and only tells those who read them. */
async function checkReadable(file: Blob): Promise<void> {
  try {
    await file.slice(-1).arrayBuffer();
  } catch {
    throw new QuotaError(file.size);
  }
}

/** The markers within the wanted part, at their places in the file. One at the very end of the audio stays. */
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
