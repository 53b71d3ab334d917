import { DspModule } from '../../engine/dsp';
import { serveJobs, throttleProgress } from '../../engine/threads/serve-jobs';
import { transfer } from '../../engine/threads/thread-protocol';
import { encodeInThisThread } from '../formats/encode-piece';
import { type AudioPiece, arraysToTransfer, type EncodedPiece } from '../formats/encoding-queue';
import type { ExportProtocol } from './export-messages';
import { runExport } from './run-export';
import { openTempFile } from './temp-file-writer';

const reportInterval = 100;

/** Up to this length, starting more threads takes longer than it saves. */
const maxUnthreadedSamples = 2 ** 21;

serveJobs<ExportProtocol>(async ({ module, job }, page) => {
  const dsp = module && new DspModule(await WebAssembly.instantiate(module, {}));
  const read = async (at: number, n: number, used: Float32Array<ArrayBuffer>[]) => {
    const channels = await page.ask(transfer({ type: 'need', at, n, used }, used));
    return (channels as typeof used).map((samples) => samples.subarray(0, n));
  };
  const encode = (piece: AudioPiece) =>
    page.ask(transfer({ type: 'encode', piece }, arraysToTransfer(piece))) as Promise<EncodedPiece>;
  const onProgress = throttleProgress(
    (fraction) => page.tell({ type: 'progress', fraction }),
    reportInterval,
  );
  const { frames, options } = job;
  // Floats are only interleaved, which is faster than transferring them to other threads.
  const isInline = frames * options.channels < maxUnthreadedSamples || options.bitDepth === 32;
  const encoder = isInline
    ? encodeInThisThread(dsp)
    : { encode, maxPending: 2 * (navigator.hardwareConcurrency || 2) };
  const tempFile = job.tempFile ? await openTempFile(job.tempFile).catch(() => undefined) : undefined;
  return runExport(job, dsp, read, { onProgress, encoder, tempFile });
});
