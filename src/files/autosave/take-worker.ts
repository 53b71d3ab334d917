import { serveJobs } from '../../engine/threads/serve-jobs';
import { packFloats } from '../formats/pcm-packer';
import { floatWavHeader } from '../formats/wav-file';
import { openSyncAccess, type SyncAccessHandle, writeAll, writeText } from '../origin/sync-file';
import { openFolder } from './folder';
import type { AutosaveRecord } from './record';
import type { TakeProtocol } from './take-messages';

/** Writes one take. Its file is valid at any time, since the header and the record are updated after each block. */

let file: SyncAccessHandle | undefined;

serveJobs<TakeProtocol>(async (request) => {
  if (request.type === 'append') await append(request.record, request.channels);
  else await close(request.record);
});

async function append(record: AutosaveRecord, channels: readonly Float32Array[]): Promise<void> {
  file ??= await openSyncAccess(await openFolder(), `${record.key}.wav`);
  const samples = packFloats(channels, channels[0].length, true);
  writeAll(file, samples, record.bytes - samples.length);
  file.write(floatWavHeader(record.sampleRate, record.channels, record.frames), { at: 0 });
  file.flush();
  await writeRecord(record);
}

async function close(record: AutosaveRecord | null): Promise<void> {
  if (record) file?.truncate(record.bytes);
  file?.close();
  if (record) await writeRecord(record);
}

async function writeRecord(record: AutosaveRecord): Promise<void> {
  await writeText(await openFolder(), `${record.key}.json`, JSON.stringify(record));
}
