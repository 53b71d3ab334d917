import type { BatchSource } from '../analysis/batch/items';
import type { BatchPanel } from '../analysis/batch/panel';
import type { App } from '../core/app';

/** Opens the Batch Process panel and adds sources to its list. */
export async function addToBatch({ dock }: App, sources: readonly BatchSource[]): Promise<void> {
  dock?.openPanel('batch');
  ((await dock?.whenReady('batch')) as BatchPanel | null)?.api.add(sources);
}
