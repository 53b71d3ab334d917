import type { App } from '../app';
import { type Command, hasDocument } from '../command';
import { confirmDialog, promptText } from '../ui/dialog';
import type { MenuItem } from '../ui/menu-items';
import { announce } from '../ui/toast';
import type { AppDocument } from './document';

/** Commands on open documents of any kind. */
export const documentCommands: Command[] = [
  {
    id: 'edit.undo',
    label: ({ active }) => `Undo ${active?.history?.undoLabel ?? ''}`.trim(),
    afterEdits: true,
    autoRepeats: true,
    enabled: ({ active }) => active?.history?.canUndo,
    run(app) {
      const label = app.commands.label('edit.undo');
      if (app.active?.history?.undo()) showAndAnnounce(app, label);
    },
  },
  {
    id: 'edit.redo',
    label: ({ active }) => `Redo ${active?.history?.redoLabel ?? ''}`.trim(),
    afterEdits: true,
    autoRepeats: true,
    enabled: ({ active }) => active?.history?.canRedo,
    run(app) {
      const label = app.commands.label('edit.redo');
      if (app.active?.history?.redo()) showAndAnnounce(app, label);
    },
  },
  {
    id: 'edit.rename',
    label: 'Rename...',
    enabled: hasDocument,
    async run({ active, commands }) {
      if (commands.isEnabled('clip.rename')) return commands.run('clip.rename');
      const name = await promptText({
        title: 'Rename',
        label: 'Name:',
        value: active?.name,
        validate: (text) => (text.trim() ? null : 'Enter a name.'),
      });
      if (name && name.trim() !== active?.name) active?.rename(name.trim());
    },
  },
  {
    id: 'file.close',
    label: 'Close',
    enabled: hasDocument,
    run: (app) => app.closeDocument(app.active),
  },
  {
    id: 'file.closeAll',
    label: 'Close All',
    enabled: ({ documents }) => documents.length > 0,
    async run(app) {
      const left = new Set(app.documents);
      while (left.size > 0) {
        // Sessions are closed first, since saving one also saves its takes. The active file is closed last. Otherwise
        // each close would activate and draw another one.
        const next =
          [...left].find(({ kind }) => kind === 'session') ??
          [...left].find((document) => document !== app.active) ??
          app.active!;
        left.delete(next);
        if (!(await app.closeDocument(next))) return;
      }
    },
  },
  {
    id: 'file.revert',
    label: 'Revert',
    afterEdits: true,
    enabled: ({ active }) => active?.dirty && active.history,
    async run({ active }) {
      const confirmed = await confirmDialog({
        title: 'Revert',
        message: `Discard all changes to "${active!.name}" since it was last saved?`,
        confirm: 'Revert',
        danger: true,
      });
      if (confirmed) revert(active!);
    },
  },
  {
    id: 'file.properties',
    label: 'File Info',
    enabled: hasDocument,
    run: (app) => app.dock?.openPanel('properties'),
  },
  neighbourCommand('file.nextDocument', 'Switch to Next File', 1),
  neighbourCommand('file.previousDocument', 'Switch to Previous File', -1),
  editorCommand('view.waveform', 'Waveform Editor', 'audio', 'file.newAudio'),
  editorCommand('view.multitrack', 'Multitrack Editor', 'session', 'file.newSession'),
];

export function documentMenuItems(app: App): MenuItem[] {
  return app.documents.map((document) => ({
    type: 'cmd',
    label: document.dirty ? `${document.name} *` : document.name,
    translate: 'no',
    checked: document === app.active,
    run: () => app.activate(document),
  }));
}

/** Announces a step to screen readers, and shows it in place of the status of an earlier one. */
function showAndAnnounce(app: App, text: string): void {
  app.setStatus(text);
  announce(text);
}

/** Clears the status of undo, redo and effects at the next edit, since it would seem to refer to that. */
export function clearOutdatedStatus(app: App): void {
  app.on('doc-change', (_, { kind }) => {
    const isStepStatus = /^(Undo|Redo|Now interpreted) | applied$/.test(app.statusMessage);
    if (kind === 'edit' && isStepStatus) app.setStatus('');
  });
}

/** Returns to the saved state: to its history entry or, if that is gone, by a new step. */
function revert(document: AppDocument): void {
  const { history, savedState } = document;
  const saved = history!.entries.findIndex(({ state }) => state === savedState);
  if (saved < 0 && savedState) document.record?.('Revert', savedState);
  else history!.goTo(Math.max(0, saved));
}

/** A command that activates the next or the previous document, and wraps around. */
function neighbourCommand(id: string, label: string, step: 1 | -1): Command {
  return {
    id,
    label,
    enabled: ({ documents }) => documents.length > 1,
    run(app) {
      const { documents, active } = app;
      app.activate(documents.at((documents.indexOf(active!) + step) % documents.length)!);
    },
  };
}

/** A command that activates the document of a kind that was active last, or creates one. */
function editorCommand(id: string, label: string, kind: string, create: string): Command {
  return {
    id,
    label,
    enabled: ({ commands, documents }) =>
      commands.get(create) || documents.some((open) => open.kind === kind),
    checked: ({ active }) => active?.kind === kind,
    run(app) {
      if (app.active?.kind === kind) return;
      const document = app.lastActive(kind);
      if (document) app.activate(document);
      else return app.commands.run(create);
    },
  };
}
