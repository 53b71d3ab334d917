import { audioCommand, hasSelection } from '../audio/audio-command';
import { openAudioDocuments } from '../audio/audio-document';
import type { Command } from '../core/command';
import { isSession } from '../core/session';
import { addToBatch } from '../panels/batch-items';

/** Commands that save and export documents. */
export const saveCommands: Command[] = [
  saveCommand('file.save', 'Save', {}),
  saveCommand('file.saveAs', 'Save As...', { saveAs: true }),
  saveCommand('file.saveCopy', 'Save a Copy...', { copy: true }),
  {
    id: 'file.saveAll',
    label: 'Save All',
    afterEdits: true,
    enabled: ({ documents }) => documents.some(({ dirty }) => dirty),
    async run(app) {
      const { active } = app;
      const { waitForEdits } = await import('./settled-state');
      // Edits under way are saved, too.
      for (const document of openAudioDocuments(app)) if (!(await waitForEdits(document))) return;
      // Sessions come first, since they also save their media. Otherwise users would be asked for a location for each
      // recorded take.
      for (const document of app.documents.toSorted((a, b) => Number(isSession(b)) - Number(isSession(a)))) {
        if (!document.dirty) continue;
        app.activate(document);
        // Cancelling one file cancels the rest.
        if ((await app.commands.run('file.save')) === false) break;
      }
      app.activate(active);
    },
  },
  audioCommand({
    id: 'file.exportFile',
    label: 'File...',
    once: true,
    run: async (document, app) => (await import('./save')).saveDocumentAs(app, document),
  }),
  audioCommand({
    id: 'file.saveSelectionAs',
    label: 'Save Selection As...',
    once: true,
    enabled: hasSelection,
    async run(document, app) {
      const { start, end } = document.selection;
      const { saveDocumentAs } = await import('./save');
      return saveDocumentAs(app, document, { mode: 'selection', range: { start, end } });
    },
  }),
  audioCommand({
    id: 'file.download',
    label: 'Download to This Device...',
    once: true,
    run: async (document, app) =>
      (await import('./save')).saveDocumentAs(app, document, { mode: 'download' }),
  }),
  audioCommand({
    id: 'file.exportRanges',
    label: 'Audio within Range Markers...',
    enabled: ({ state }) => state.markers.some(({ duration }) => duration > 0),
    run: async (document, app, args) =>
      (await import('./export-ranges')).exportRangeMarkers(app, document, args?.ids as string[] | undefined),
  }),
  {
    id: 'file.saveAllBatch',
    label: 'Save All Audio as Batch Process...',
    afterEdits: true,
    enabled: (app) => app.panels.has('batch') && openAudioDocuments(app).length > 0,
    run: (app) =>
      addToBatch(
        app,
        openAudioDocuments(app).map((doc) => ({ type: 'doc', doc })),
      ),
  },
];

function saveCommand(id: string, label: string, options: { saveAs?: boolean; copy?: boolean }): Command {
  return audioCommand({
    id,
    label,
    once: options.saveAs || options.copy,
    run: (document, app) => app.files!.saveDocument(document, options),
  });
}
