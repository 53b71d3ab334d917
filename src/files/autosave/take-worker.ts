import { serveJobs } from '../../engine/threads/serve-jobs';
import { packFloats } from '../formats/pcm-packer';
import { floatWavHeader } from '../formats/wav-file';
import { openFolder, writeRecord } from './folder';
import type { AutosaveRecord } from './record';
import type { TakeProtocol } from './take-messages';

/** A file that a thread writes in place. The page's types know nothing of it. */
interface GrowingFile {
  /** Returns how many of the bytes there was room for. */
  write(bytes: Uint8Array, options: { at: number }): number;
  /** Has all of it on the disk when it returns. */
  flush(): void;
  close(): void;
}

interface ThreadFileHandle extends FileSystemFileHandle {
  createSyncAccessHandle(): Promise<GrowingFile>;
}

/** Writes one take. Its file can be read at any moment, since header and record follow each piece. */

let file: GrowingFile | undefined;

serveJobs<TakeProtocol>(async (request) => {
  if (request.type === 'append') await append(request.record, request.channels);
  else file?.close();
});

async function append(record: AutosaveRecord, channels: readonly Float32Array[]): Promise<void> {
  file ??= await openGrowing(record.key);
  const samples = packFloats(channels, channels[0].length, true);
  const written = file.write(samples, { at: record.bytes - samples.length });
  if (written < samples.length) throw new Error('The disk is full.');
  file.write(floatWavHeader(record.sampleRate, record.channels, record.frames), { at: 0 });
  file.flush();
  await writeRecord(record);
}

/** While it is open, nobody else can write or remove it. */
async function openGrowing(key: string): Promise<GrowingFile> {
  const handle = await (await openFolder()).getFileHandle(`${key}.wav`, { create: true });
  return (handle as ThreadFileHandle).createSyncAccessHandle();
}
