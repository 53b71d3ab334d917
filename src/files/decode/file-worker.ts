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
    // Errors of the demuxer are not written for users. The browser's decoder may still read the file.
    console.warn(error);
    const format = fileExtension(name) || 'audio';
    const facts = { format, meta: {}, bitDepth: 16, float: false, lossless: false, sampleRate: 0 };
    return { undecoded: true, flaw: 'damaged', ...facts };
  }
});
