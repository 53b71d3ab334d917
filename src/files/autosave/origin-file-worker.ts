import { serveJobs } from '../../engine/threads/serve-jobs';
import type { OriginFileProtocol } from './origin-file-messages';
import { openOriginFolder } from './origin-folder';
import { type NewFile, replaceInThread } from './thread-file';

let file: NewFile;

serveJobs<OriginFileProtocol>(async (request) => {
  if (request.type === 'write') await file.write(request.part);
  else if (request.type !== 'open') await file[request.type]();
  else file = await replaceInThread(await openOriginFolder(...request.path), request.name);
});
