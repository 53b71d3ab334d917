import { audioCommand } from '../../audio/audio-command';
import type { App } from '../../core/app';
import { registerIcons } from '../../core/ui/icons';
import { type OpenableItem, openItems } from '../open';
import { evictImports } from './imports';
import { insertOpened } from './insert-opened';
import { resolveDroppedItems } from './local-folders';
import { mediaItemsMime, readReferences } from './media-items';
import { createMediaBrowserPane } from './panel';

/** Registers the Media Browser, the Metadata panel and the import of markers. */
export function registerMedia(app: App): void {
  registerIcons({ 'corner-left-up': '<path d="m14 9-5-5-5 5"/><path d="M20 20h-7a4 4 0 0 1-4-4V4"/>' });
  app.registerPanel({
    id: 'media',
    title: 'Media Browser',
    create: createMediaBrowserPane,
    near: ['files', 'favorites', 'markers'],
  });
  app.registerPanel({
    id: 'metadata',
    title: 'Metadata',
    create: async (app) => (await import('../metadata/panel')).createMetadataPanel(app),
    near: ['properties', 'assistant'],
  });
  app.commands.register(
    audioCommand({
      id: 'file.importMarkers',
      label: 'Markers...',
      run: async (document, app) => (await import('../import-markers')).importMarkers(document, app),
    }),
  );
  acceptMediaItems(app);
  evictImportsAfterOpening(app);
}

/** Evicts old imports after files were opened, since each adds a copy to the storage. */
function evictImportsAfterOpening(app: App): void {
  let count = 0;
  let isBusy = false;
  app.on('documents', async () => {
    const isMore = app.documents.length > count;
    count = app.documents.length;
    if (!isMore || isBusy) return;
    isBusy = true;
    await evictImports(app).catch(() => undefined);
    isBusy = false;
  });
}

/** Opens items dropped from the Media Browser. Over a session, they are inserted as clips at the pointer. */
function acceptMediaItems(app: App): void {
  const carriesItems = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes(mediaItemsMime);
  addEventListener('dragover', (event) => {
    if (!carriesItems(event)) return;
    event.preventDefault();
    event.dataTransfer!.dropEffect = 'copy';
  });
  addEventListener('drop', async (event) => {
    if (event.defaultPrevented || !carriesItems(event)) return;
    event.preventDefault();
    const items = await resolveDroppedItems(readReferences(event));
    if (items.length === 0) return;
    const { target, clientX, clientY } = event;
    const overEditor = app.dock?.instance('editor')?.el.contains(target as Node);
    const inserts =
      overEditor && app.active?.kind === 'session' && app.commands.isEnabled('mt.insertFiles', { docs: [] });
    const docs = await openItems(app, items as OpenableItem[], { activate: !inserts });
    if (inserts) await insertOpened(app, docs, { clientX, clientY });
  });
}
