import { audioCommand, hasSelection } from '../../audio/audio-command';
import type { AudioDocument } from '../../audio/audio-document';
import { deleteSmoothFrames } from '../../audio/edit-prefs';
import { cropToRange, deleteRange, insertSilence, silenceRange } from '../../audio/edits';
import { applyProcess } from '../../audio/long-edit';
import { invert, reverse } from '../../audio/processing';
import type { App } from '../../core/app';
import type { Command } from '../../core/command';
import { hasDocument } from '../../core/command';
import { promptText } from '../../core/ui/dialog';
import { announce } from '../../core/ui/toast';

export const editCommands: Command[] = [
  {
    id: 'edit.undo',
    label: ({ active }) => `Undo ${active?.history?.undoLabel ?? ''}`.trim(),
    shortcut: 'Mod+Z',
    enabled: ({ active }) => active?.history?.canUndo,
    run: ({ active, commands }) => {
      const label = commands.label('edit.undo');
      if (active?.history?.undo()) announce(label);
    },
  },
  {
    id: 'edit.redo',
    label: ({ active }) => `Redo ${active?.history?.redoLabel ?? ''}`.trim(),
    shortcut: 'Mod+Shift+Z',
    altShortcuts: ['Mod+Y'],
    enabled: ({ active }) => active?.history?.canRedo,
    run: ({ active, commands }) => {
      const label = commands.label('edit.redo');
      if (active?.history?.redo()) announce(label);
    },
  },
  repeatCommand('edit.repeat', 'Repeat Previous Command', { repeat: false }, 'Mod+R'),
  repeatCommand('edit.repeatNoDialog', 'Repeat Previous Command Without Dialog', { repeat: true }),
  {
    id: 'fx.applyLast',
    label: ({ commands, lastCommand }) =>
      lastCommand ? `Repeat ${commands.label(lastCommand.id)}` : 'Repeat Last Effect',
    enabled: (app) => app.lastCommand,
    run: (app) => app.commands.run('edit.repeatNoDialog'),
  },
  audioCommand({
    id: 'edit.delete',
    label: 'Delete',
    shortcut: 'Delete',
    altShortcuts: ['Backspace'],
    enabled: hasSelection,
    run: (document, app) => deleteSelection(app, document, 'Delete'),
  }),
  audioCommand({
    id: 'edit.crop',
    label: 'Crop',
    shortcut: 'Mod+T',
    enabled: hasSelection,
    run(document) {
      const { start, end } = document.selection;
      const whole = { start: 0, end: end - start };
      document.apply('Crop', cropToRange(document.state, start, end), { selection: whole, cursor: 0 });
      document.setView(whole.start, whole.end);
    },
  }),
  audioCommand({
    id: 'edit.insertSilence',
    label: 'Silence...',
    async run(document, app, args) {
      const seconds = Number(args?.seconds);
      const frames = seconds > 0 ? Math.round(seconds * document.sampleRate) : await askDuration(app);
      if (!frames) return;
      const start = document.hasSelection ? document.selection.start : document.cursor;
      document.apply('Insert Silence', insertSilence(document.state, start, frames), {
        selection: { start, end: start + frames },
      });
    },
  }),
  audioCommand({
    id: 'fx.invert',
    label: 'Invert',
    repeatable: true,
    run: (document) => applyProcess(document, 'Invert', invert),
  }),
  audioCommand({
    id: 'fx.reverse',
    label: 'Reverse',
    repeatable: true,
    run: (document) => applyProcess(document, 'Reverse', reverse),
  }),
  audioCommand({
    id: 'fx.silence',
    label: 'Silence',
    repeatable: true,
    enabled: hasSelection,
    run: (document) =>
      document.apply('Silence', silenceRange(document.state, ...document.editRange(), document.channelMask)),
  }),
  {
    id: 'edit.rename',
    label: 'Rename...',
    enabled: hasDocument,
    async run({ active, commands }) {
      if (active?.kind === 'session' && commands.isEnabled('clip.rename')) return commands.run('clip.rename');
      const name = await promptText({
        title: 'Rename',
        label: 'Name:',
        value: active?.name,
        validate: (text) => (text.trim() ? null : 'Enter a name.'),
      });
      if (name && name.trim() !== active?.name) active?.rename(name.trim());
    },
  },
];

/** Takes the selection out, or silences it where only some channels are on. */
export function deleteSelection(app: App, document: AudioDocument, label: string): void {
  const { state, selection, channelMask, sampleRate } = document;
  const { start, end } = selection;
  const smooth = deleteSmoothFrames(app, sampleRate);
  document.apply(label, deleteRange(state, start, end, channelMask, { smooth }), {
    selection: { start, end: start },
    cursor: start,
  });
}

async function askDuration(app: App): Promise<number | null> {
  const { promptDuration } = await import('../dialogs/duration');
  return promptDuration(app, 'Insert Silence', 'Duration');
}

/** Runs the last repeatable command again. `repeat` tells it to skip its dialog. */
function repeatCommand(id: string, label: string, mode: { repeat: boolean }, shortcut?: string): Command {
  return {
    id,
    label,
    shortcut,
    enabled: (app) => app.lastCommand,
    run: ({ commands, lastCommand }) =>
      lastCommand && commands.run(lastCommand.id, { ...lastCommand.args, ...mode }),
  };
}
