import type { App } from '../../core/app';
import { fileGraphHooks } from '../../waveform/file-graph';
import { rackCommands } from './commands';
import { restoreRacksOnUndo } from './rack-history';
import { addDocumentRackToGraph } from './rack-store';
import { rackTargetCommands } from './session-target';

/** Registers the Effects Rack: its panel, its commands and its processing. */
export function registerEffectsRack(app: App): void {
  app.registerPanel({
    id: 'effects',
    title: 'Effects Rack',
    create: async (app) => (await import('./panel')).createEffectsRackPanel(app),
  });
  app.commands.register([...rackCommands, ...rackTargetCommands]);
  fileGraphHooks.add(addDocumentRackToGraph);
  restoreRacksOnUndo(app);
  app.on('doc-change', (document, { kind }) => {
    // Updates effects in the rack that use the noise print or the sound model.
    if (document === app.active && (kind === 'noisePrint' || kind === 'soundModel')) app.syncGraph();
  });
}
