import { addBatchItems } from '../../src/analysis/batch/items';
import { batchOutputNames } from '../../src/analysis/batch/output-names';
import { batchItemBytes, processBatchItem } from '../../src/analysis/batch/process-item';
import { runBatch } from '../../src/analysis/batch/run-batch';
import { normalizeBatchExportSettings } from '../../src/files/export/batch-settings';
import { makeSong } from '../recording';

const songs = 16;

/** Converts songs of three minutes to MP3. Returns the time in seconds. */
export async function run(): Promise<number> {
  const song = makeSong();
  const { items } = addBatchItems(
    [],
    Array.from({ length: songs }, (_, i) => ({ type: 'local', file: new File([song], `${i}.wav`) })),
  );
  const settings = normalizeBatchExportSettings({ format: 'mp3' });
  const start = performance.now();
  const { done } = await runBatch(items, {
    names: batchOutputNames(items, settings),
    bytesOf: batchItemBytes,
    process: (item, controls) =>
      processBatchItem(item, { ...controls, favorite: null, settings, write: async (name) => name }),
  });
  if (done < songs) throw new Error(`Only ${done} of ${songs} songs were written.`);
  return (performance.now() - start) / 1000;
}
