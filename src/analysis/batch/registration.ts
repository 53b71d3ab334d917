import type { App } from '../../core/app';
import { createBatchPanel } from './panel';

export function registerBatch(app: App): void {
  app.registerPanel({
    id: 'batch',
    title: 'Batch Process',
    create: createBatchPanel,
    near: ['files', 'favorites', 'media'],
  });
}
