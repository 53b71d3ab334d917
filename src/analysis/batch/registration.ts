import type { App } from '../../core/app';

export function registerBatch(app: App): void {
  app.registerPanel({
    id: 'batch',
    title: 'Batch Process',
    create: async (app) => (await import('./panel')).createBatchPanel(app),
    near: ['files', 'favorites', 'media'],
  });
}
