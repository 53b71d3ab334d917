import type { BatchSource } from '../analysis/batch/items';
import type { BatchPanel } from '../analysis/batch/panel';
import type { App } from '../core/app';

/** Shows Batch Process and adds these to its list. */
export function addToBatch({ dock }: App, sources: readonly BatchSource[]): void {
  dock?.openPanel('batch');
  (dock?.instance('batch') as BatchPanel | null)?.api.add(sources);
}
