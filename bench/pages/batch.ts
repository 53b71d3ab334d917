import { addBatchItems } from '../../src/analysis/batch/items';
import { batchOutputNames } from '../../src/analysis/batch/output-names';
import { batchItemBytes, processBatchItem } from '../../src/analysis/batch/process-item';
import { runBatch } from '../../src/analysis/batch/run-batch';
import { normalizeBatchExportSettings } from '../../src/files/export/batch-settings';
import { writeWav } from '../../src/files/formats/wav-file';

const sampleRate = 44100;
const songs = 16;

/** Converts songs of three minutes to MP3. Returns the time in seconds. */
export async function run(): Promise<number> {
  const samples = Float32Array.from(
    { length: 180 * sampleRate },
    (_, i) => 0.4 * Math.sin(i * 0.03) + 0.1 * (Math.random() - 0.5),
  );
  const song = writeWav({ channels: [samples, samples], sampleRate, bitDepth: 16 });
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
