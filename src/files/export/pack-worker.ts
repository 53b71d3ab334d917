import { DspModule } from '../../engine/dsp';
import { serveJobs } from '../../engine/threads/serve-jobs';
import { transfer } from '../../engine/threads/thread-protocol';
import { packPiece } from '../formats/pack-piece';
import { arraysOf } from '../formats/sound-piece';
import type { PackProtocol } from './export-messages';

let starting: Promise<DspModule> | undefined;

serveJobs<PackProtocol>(async ({ module, piece }) => {
  if (module) starting ??= WebAssembly.instantiate(module, {}).then((instance) => new DspModule(instance));
  const packed = packPiece(piece, (await starting) ?? null);
  return transfer(packed, arraysOf(packed));
});
