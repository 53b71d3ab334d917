import { createDspScan } from '../../audio/dsp-scan';
import { setColumnScan } from '../../audio/peaks';
import { DspModule } from '../../engine/dsp';
import { serveJobs } from '../../engine/threads/serve-jobs';
import { transfer } from '../../engine/threads/thread-protocol';
import { decodeFlacPiece } from './flac-piece';
import { decodePacketPiece } from './packet-piece';
import { decodePcmPiece } from './pcm-piece';
import type { DecodedPiece, FilePiece, PieceProtocol } from './piece-messages';

let starting: Promise<DspModule> | undefined;

serveJobs<PieceProtocol>(async ({ piece, module }) => {
  if (module) starting ??= startDsp(module);
  const decoded = await decode(piece, await starting);
  const blocks = decoded.segments.flatMap((segment) => segment.blocks);
  return transfer(
    decoded,
    blocks.flatMap(({ samples, peaks }) => [samples, peaks.fine, peaks.coarse]),
  );
});

async function startDsp(module: WebAssembly.Module): Promise<DspModule> {
  const dsp = new DspModule(await WebAssembly.instantiate(module, {}));
  setColumnScan(createDspScan(dsp));
  return dsp;
}

function decode(piece: FilePiece, dsp: DspModule | undefined): Promise<DecodedPiece> {
  switch (piece.kind) {
    case 'pcm':
      return decodePcmPiece(piece);
    case 'flac':
      return decodeFlacPiece(piece, dsp);
    case 'packets':
      return decodePacketPiece(piece);
  }
}
