import { serveJobs } from '../../engine/threads/serve-jobs';
import { transfer } from '../../engine/threads/thread-protocol';
import type { OriginFileProtocol } from './origin-file-messages';
import { openOriginFolder } from './origin-folder';
import { arraysOf, layOut } from './origin-part';
import { type NewFile, replaceInThread } from './thread-file';

const files = new Map<number, NewFile>();

serveJobs<OriginFileProtocol>(async (request) => {
  const file = files.get(request.file);
  if (request.type === 'open') {
    files.set(request.file, await replaceInThread(await openOriginFolder(...request.path), request.name));
  } else if (!file) {
    throw new Error('The file is no longer open.');
  } else if (request.type === 'write') {
    const { part } = request;
    file.write(layOut(part));
    return transfer({ part }, arraysOf(part));
  } else {
    await file[request.type]();
    files.delete(request.file);
  }
});
