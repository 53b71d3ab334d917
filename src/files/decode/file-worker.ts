import { isCancellation } from '../../core/command';
import { fileExtension } from '../../core/file-names';
import { serveJobs } from '../../engine/threads/serve-jobs';
import { transfer } from '../../engine/threads/thread-protocol';
import { readCompressedFile } from './compressed-file';
import type { FileProtocol } from './file-messages';
import { bytesOf } from './piece-messages';

serveJobs<FileProtocol>(async ({ file, name }, job) => {
  try {
    return await readCompressedFile(file, name, (timed) => job.ask(transfer(timed, bytesOf(timed.piece))));
  } catch (error) {
    if (isCancellation(error)) throw error;
    // What a library says of a damaged file is for its makers. The browser's own decoder may still read it.
    console.warn(error);
    const format = fileExtension(name) || 'audio';
    const facts = { format, meta: {}, bitDepth: 16, float: false, lossless: false, sampleRate: 0 };
    return { undecoded: true, flaw: 'damaged', ...facts };
  }
});
