import { audioCommand, hasSelection } from '../waveform/commands/audio-command';

/** Ways to write the active file, or a part of it, beside Save and Save As. */
export const saveCommands = [
  audioCommand({
    id: 'file.exportFile',
    label: 'File...',
    shortcut: 'Mod+Shift+E',
    run: async (document, app) => (await import('./save')).saveDocumentAs(app, document),
  }),
  audioCommand({
    id: 'file.saveSelectionAs',
    label: 'Save Selection As...',
    shortcut: 'Mod+Alt+S',
    enabled: hasSelection,
    async run(document, app) {
      const { saveDocumentAs } = await import('./save');
      const { start, end } = document.selection;
      return saveDocumentAs(app, document, { mode: 'selection', range: [start, end] });
    },
  }),
  audioCommand({
    id: 'file.download',
    label: 'Download to This Device...',
    run: async (document, app) =>
      (await import('./save')).saveDocumentAs(app, document, { mode: 'download' }),
  }),
];
