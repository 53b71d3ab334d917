import { activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { Command } from '../../core/command';
import { diagnosticsList } from './diagnostic-list';
import type { DiagnosticsPanel } from './panel';

/**
 * Registers the Diagnostics panel. The commands of its effects open the panel or a dialog instead, where each result
 * can be checked first.
 */
export function registerDiagnostics(app: App): void {
  app.registerPanel({
    id: 'diagnostics',
    title: 'Diagnostics',
    create: async (app) => (await import('./panel')).createDiagnosticsPanel(app),
    near: ['assistant', 'properties'],
  });
  for (const { id } of diagnosticsList) {
    changeCommand(app, `fx.${id}`, {
      repeatable: false,
      async run({ dock }) {
        dock?.openPanel('diagnostics');
        ((await dock?.whenReady('diagnostics')) as DiagnosticsPanel | null)?.select(id);
      },
    });
  }
  changeCommand(app, 'fx.clickPopEliminator', {
    async run(app, args) {
      if (args?.values || args?.repeat) return app.runEffect!('clickPopEliminator', args);
      const { openClickPopDialog } = await import('./click-pop/dialog');
      const document = activeAudioDocument(app);
      return document && openClickPopDialog(app, document).closed;
    },
  });
}

/** Replaces some properties of a registered command. */
function changeCommand({ commands }: App, id: string, changes: Partial<Command>): void {
  const command = commands.commands.get(id);
  if (command) commands.register({ ...command, ...changes });
}
