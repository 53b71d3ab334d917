import { DspModule } from '../../engine/dsp';
import { serveJobs } from '../../engine/threads/serve-jobs';
import { transfer } from '../../engine/threads/thread-protocol';
import { encodePiece } from '../formats/encode-piece';
import { arraysToTransfer } from '../formats/encoding-queue';
import type { EncodeProtocol } from './export-messages';

let starting: Promise<DspModule> | undefined;

serveJobs<EncodeProtocol>(async ({ module, piece }) => {
  if (module) starting ??= WebAssembly.instantiate(module, {}).then((instance) => new DspModule(instance));
  const encoded = encodePiece(piece, (await starting) ?? null);
  return transfer(encoded, arraysToTransfer(encoded));
});
