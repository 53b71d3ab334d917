import { type AudioOrigin, activeAudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import type { Command } from '../core/command';
import type { PanelInstance } from '../core/dock/panel';
import { openItems } from './open';
import { cloudPathExists } from './sdk';

/** Commands that show the stored file or the session that a document comes from. */
export const storedFileCommands: Command[] = [
  {
    id: 'file.revealInMedia',
    label: 'Reveal in Media Browser',
    enabled: ({ active, panels }) => active?.source.path && panels.has('media'),
    run({ active, dock }) {
      dock?.openPanel('media');
      return (dock?.instance('media') as MediaPanel | null)?.reveal(active!.source.path!);
    },
  },
  {
    id: 'edit.editOriginal',
    label: 'Edit Original',
    enabled: (app) => activeAudioDocument(app)?.origin,
    run: (app) => editOriginal(app, activeAudioDocument(app)!.origin!),
  },
];

/** The methods of the Media Browser that other features call. */
interface MediaPanel extends PanelInstance {
  reveal(path: string): Promise<void>;
}

async function editOriginal(app: App, { sessionId, name, path }: AudioOrigin): Promise<void> {
  const open = app.documents.find(({ id, source }) => id === sessionId || (path && source.path === path));
  if (open) {
    app.activate(open);
  } else if (!path) {
    app.notify(`The session "${name}" is no longer open.`, { error: true });
  } else if (await cloudPathExists(path)) {
    await openItems(app, [{ name: path.slice(path.lastIndexOf('/') + 1), path }]);
  } else {
    app.notify(`"${name}" could not be opened. It may have been moved or deleted.`, { error: true });
  }
}
