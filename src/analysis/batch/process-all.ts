import type { App } from '../../core/app';
import { pluralize } from '../../core/pluralize';
import { displayPath } from '../../core/storage-place';
import { announce } from '../../core/ui/toast';
import type { Favorite } from '../../effect-ui/favorites/favorite';
import type { BatchExportSettings } from '../../files/export/batch-settings';
import type { Delivery } from './delivery';
import { openExportTarget } from './export-target';
import type { BatchItem } from './items';
import { batchOutputNames } from './output-names';
import { batchItemBytes, processBatchItem } from './process-item';
import { type BatchOutcome, type BatchRunOptions, runBatch } from './run-batch';

interface ProcessAllOptions extends Pick<BatchRunOptions, 'signal' | 'onUpdate'> {
  readonly favorite: Favorite | null;
  readonly settings: BatchExportSettings;
  readonly delivery: Delivery;
}

/** Processes the whole list and delivers the files. Returns a summary, or null if the run could not start. */
export async function processAll(
  app: App,
  items: readonly BatchItem[],
  { favorite, settings, delivery, signal, onUpdate }: ProcessAllOptions,
): Promise<string | null> {
  const names = batchOutputNames(items, settings);
  const target = await openExportTarget(app, settings, { names, sources: items.map(storedPath) });
  if (!target) return null;
  announce('Batch processing started');
  const write = (name: string, data: Blob) => target.write(name, data);
  const outcome = await runBatch(items, {
    names,
    signal,
    onUpdate,
    bytesOf: batchItemBytes,
    process: (item, controls) => processBatchItem(item, { ...controls, favorite, settings, write }),
  });
  await delivery.finish(target, 'Batch Process.zip');
  if (target.dir && outcome.done > 0) app.setStatus(`Batch output saved to ${displayPath(target.dir)}`);
  const summary = describeOutcome(outcome);
  announce(summary);
  return summary;
}

function storedPath({ source }: BatchItem): string | undefined {
  if (source.type === 'local') return undefined;
  return source.type === 'ombrix' ? source.path : source.doc.source.path;
}

/** "2 of 3 files processed, 1 failed." */
function describeOutcome({ items, done, failed, cancelled }: BatchOutcome): string {
  const parts = [
    `${done} of ${pluralize(items.length, 'file')} processed`,
    failed > 0 && `${failed} failed`,
    cancelled > 0 && `${cancelled} cancelled`,
  ];
  return `${parts.filter(Boolean).join(', ')}.`;
}
