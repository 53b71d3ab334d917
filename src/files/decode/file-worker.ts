import { serveJobs } from '../../engine/threads/serve-jobs';
import { transfer } from '../../engine/threads/thread-protocol';
import { readCompressedFile } from './compressed-file';
import type { FileProtocol } from './file-messages';

serveJobs<FileProtocol>(({ file, name }, job) =>
  readCompressedFile(file, name, (timed) => {
    const { piece } = timed;
    return job.ask(piece.kind === 'packets' ? transfer(timed, [piece.run.bytes, piece.run.table]) : timed);
  }),
);
