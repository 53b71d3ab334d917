import type { App } from '../../core/app';
import { fileGraphHooks } from '../../waveform/file-graph';
import { rackCommands } from './commands';
import { restoreRacksOnUndo } from './rack-history';
import { addDocumentRackToGraph } from './rack-store';
import { rackTargetCommands } from './session-target';

/** Attaches the Effects Rack: its panel, its commands, and its sound. */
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
    // Effects in the rack work with what has just been learned.
    if (document === app.active && (kind === 'noisePrint' || kind === 'soundModel')) app.syncGraph();
  });
}
