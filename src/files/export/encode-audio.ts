import type { SampleChannel } from '../../audio/samples';
import type { MetadataRecord } from '../../audio/state';
import { cancellation } from '../../core/command';
import { compileDspModule, getResamplerSettings } from '../../engine/dsp';
import type { MarkerData } from '../formats/decoded-audio';
import { noRoomFor } from '../no-room';
import type { ExportCommand, ExportJob, ExportReport } from './export-messages';
import { type ExportOptions, normalizeExportOptions } from './export-options';
import ExportWorker from './export-worker?worker&inline';

/** Audio to encode, and the part of it that is wanted: all of it unless told otherwise. */
export interface ExportSource {
  readonly channels: readonly Pick<SampleChannel, 'length' | 'read'>[];
  readonly sampleRate: number;
  readonly start?: number;
  readonly end?: number;
  readonly markers?: readonly MarkerData[];
  readonly meta?: MetadataRecord;
}

export interface EncodeControls {
  /** From 0 to 1. */
  onProgress?(fraction: number): void;
  signal?: AbortSignal;
}

/**
 * Encodes audio as a file, in a worker of its own that fetches the samples as it goes. Aborting ends the worker
 * at once and rejects with a cancellation.
 */
export async function encodeAudio(
  source: ExportSource,
  wanted: ExportOptions,
  { onProgress, signal }: EncodeControls = {},
): Promise<Blob> {
  const { channels, sampleRate: sourceRate, meta = {}, start = 0 } = source;
  const { options } = normalizeExportOptions(wanted.format, wanted);
  const frames = Math.max(0, (source.end ?? channels[0].length) - start);
  const job: ExportJob = {
    options,
    sourceRate,
    frames,
    markers: rescaleMarkers(source, options.sampleRate),
    meta,
    resampler: getResamplerSettings(),
  };
  const module = await compileDspModule().catch(() => null);
  if (signal?.aborted) throw cancellation();
  const worker = new ExportWorker();
  const send = (command: ExportCommand, transfer: Transferable[] = []) =>
    worker.postMessage(command, transfer);
  const supply = ({ at, n, used }: Extract<ExportReport, { type: 'need' }>) => {
    const block = channels.map((channel, index) => {
      const samples = used[index] ?? new Float32Array(n);
      channel.read(start + at, samples, 0, n);
      return samples;
    });
    send(
      { type: 'chunk', at, channels: block },
      block.map((samples) => samples.buffer),
    );
  };
  let cancel = () => {};
  try {
    const file = await new Promise<Blob>((resolve, reject) => {
      cancel = () => reject(cancellation());
      signal?.addEventListener('abort', cancel);
      worker.onerror = ({ message }) => reject(new Error(message || 'Export failed.'));
      worker.onmessage = ({ data }: MessageEvent<ExportReport>) => {
        try {
          if (data.type === 'need') supply(data);
          else if (data.type === 'progress') onProgress?.(data.fraction);
          else if (data.type === 'done') resolve(data.blob);
          else reject(new Error(data.message));
        } catch (error) {
          reject(error);
        }
      };
      send({ type: 'start', module, job });
    });
    await checkReadable(file);
    return file;
  } finally {
    signal?.removeEventListener('abort', cancel);
    worker.terminate();
  }
}

/** A browser that runs out of room for a file drops its bytes, and only tells those who read them. */
async function checkReadable(file: Blob): Promise<void> {
  try {
    await file.slice(-1).arrayBuffer();
  } catch {
    throw noRoomFor(file);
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
      start: scale(marker.start - start),
      duration: scale(Math.min(marker.duration, end - marker.start)),
    }));
}
