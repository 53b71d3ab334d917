import { serveJobs } from '../../engine/threads/serve-jobs';
import { transfer } from '../../engine/threads/thread-protocol';
import type { OriginFileProtocol } from './origin-file-messages';
import { openOriginFolder } from './origin-folder';
import { arraysToTransfer, toFileData } from './origin-part';
import { createReplacement, type ReplacementFile } from './sync-file';

const files = new Map<number, ReplacementFile>();

serveJobs<OriginFileProtocol>(async (request) => {
  const file = files.get(request.file);
  if (request.type === 'open') {
    files.set(request.file, await createReplacement(await openOriginFolder(...request.path), request.name));
  } else if (!file) {
    throw new Error('The file is no longer open.');
  } else if (request.type === 'write') {
    const { part } = request;
    file.write(toFileData(part));
    return transfer({ part }, arraysToTransfer(part));
  } else {
    await file[request.type]();
    files.delete(request.file);
  }
});
