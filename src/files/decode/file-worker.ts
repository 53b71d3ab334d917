import { serveJobs } from '../../engine/threads/serve-jobs';
import { transfer } from '../../engine/threads/thread-protocol';
import { readCompressedFile } from './compressed-file';
import type { FileProtocol } from './file-messages';
import { bytesOf } from './piece-messages';

serveJobs<FileProtocol>(({ file, name }, job) =>
  readCompressedFile(file, name, (timed) => job.ask(transfer(timed, bytesOf(timed.piece)))),
);
