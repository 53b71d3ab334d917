import { DspModule } from '../../engine/dsp';
import { serveJobs, throttleProgress } from '../../engine/threads/serve-jobs';
import { transfer } from '../../engine/threads/thread-protocol';
import { packHere } from '../formats/pack-piece';
import { arraysOf, type PackedPiece, type SoundPiece } from '../formats/sound-piece';
import { openDraft } from './draft-file';
import type { ExportProtocol } from './export-messages';
import { runExport } from './run-export';

const reportInterval = 100;

/** Up to here, starting more threads takes longer than they save. */
const shortSamples = 2 ** 21;

serveJobs<ExportProtocol>(async ({ module, job }, page) => {
  const dsp = module && new DspModule(await WebAssembly.instantiate(module, {}));
  const read = async (at: number, n: number, used: Float32Array<ArrayBuffer>[]) => {
    const channels = await page.ask(transfer({ type: 'need', at, n, used }, used));
    return (channels as typeof used).map((samples) => samples.subarray(0, n));
  };
  const pack = (piece: SoundPiece) =>
    page.ask(transfer({ type: 'pack', piece }, arraysOf(piece))) as Promise<PackedPiece>;
  const onProgress = throttleProgress(
    (fraction) => page.tell({ type: 'progress', fraction }),
    reportInterval,
  );
  const { frames, options } = job;
  // Floats are only laid side by side, which takes less time than sending them around.
  const isQuick = frames * options.channels < shortSamples || options.bitDepth === 32;
  const packer = isQuick ? packHere(dsp) : { pack, most: 2 * (navigator.hardwareConcurrency || 2) };
  const draft = job.draft ? await openDraft(job.draft).catch(() => undefined) : undefined;
  return runExport(job, dsp, read, { onProgress, packer, draft });
});
