import { serveJobs } from '../../engine/threads/serve-jobs';
import { packFloats } from '../formats/pcm-packer';
import { floatWavHeader } from '../formats/wav-file';
import type { AutosaveRecord } from './record';
import { AutosaveStore, type GrowingFile } from './store';
import type { TakeProtocol } from './take-messages';

/** Writes one take. Its file can be read at any moment, since header and record follow each piece. */

const store = new AutosaveStore();
let file: GrowingFile | undefined;

serveJobs<TakeProtocol>(async (request) => {
  if (request.type === 'append') await append(request.record, request.channels);
  else file?.close();
});

async function append(record: AutosaveRecord, channels: readonly Float32Array[]): Promise<void> {
  file ??= await store.openGrowing(record.key);
  const samples = packFloats(channels, channels[0].length, true);
  const written = file.write(samples, { at: record.bytes - samples.length });
  if (written < samples.length) throw new Error('The disk is full.');
  file.write(floatWavHeader(record.sampleRate, record.channels, record.frames), { at: 0 });
  file.flush();
  await store.writeRecord(record);
}
