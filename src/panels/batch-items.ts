import type { App } from '../core/app';
import type { PanelInstance } from '../core/dock/panel';
import type { AppDocument } from '../core/documents/document';

/** Work for Batch Process: a document, or the audio between two of its frames under a name of its own. */
export type BatchItem =
  | { readonly type: 'doc'; readonly doc: AppDocument }
  | {
      readonly type: 'range';
      readonly doc: AppDocument;
      readonly start: number;
      readonly end: number;
      readonly name: string;
    };

/** What the Batch Process panel lets others do. */
interface BatchPanel extends PanelInstance {
  readonly api: { add(items: readonly BatchItem[]): void };
}

export function addToBatch({ dock }: App, items: readonly BatchItem[]): void {
  dock?.openPanel('batch');
  (dock?.instance('batch') as BatchPanel | null)?.api.add(items);
}
