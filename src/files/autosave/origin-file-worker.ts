import { serveJobs } from '../../engine/threads/serve-jobs';
import { transfer } from '../../engine/threads/thread-protocol';
import { packFloats } from '../formats/pcm-packer';
import { arraysOf, type OriginFileProtocol, type OriginPart } from './origin-file-messages';
import { openOriginFolder } from './origin-folder';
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

/** Used again for each part. The collector comes late, and hours of sound go through here. */
let interleaved = new Uint8Array();

function layOut(part: OriginPart): string | Uint8Array<ArrayBuffer> {
  if (typeof part === 'string' || part instanceof Uint8Array) return part;
  const [first] = part;
  if (part.length === 1) return new Uint8Array(first.buffer, first.byteOffset, first.byteLength);
  const bytes = part.length * first.byteLength;
  if (interleaved.length < bytes) interleaved = new Uint8Array(bytes);
  return packFloats(part, first.length, true, interleaved.subarray(0, bytes));
}
