import { audioCommand } from '../../audio/audio-command';
import { AudioDocument } from '../../audio/audio-document';
import { conformRate } from '../../audio/conform-rate';
import { insertAt } from '../../audio/edits';
import type { App } from '../../core/app';
import type { Command } from '../../core/command';
import { hasDocument } from '../../core/command';
import type { AppDocument } from '../../core/documents/document';
import type { FileService } from '../../core/file-service';
import { confirmDialog } from '../../core/ui/dialog';
import { askNewAudioFile } from '../dialogs/new-audio-file';

export const fileCommands: Command[] = [
  {
    id: 'file.newAudio',
    label: 'Audio File...',
    shortcut: 'Mod+Shift+N',
    async run(app) {
      const file = await askNewAudioFile(app);
      if (file) app.addDocument(AudioDocument.blank(file));
    },
  },
  pickCommand('file.open', 'Open...', (files) => files.openFromPicker(), 'Mod+O'),
  pickCommand(
    'file.openLocal',
    'Open from This Device...',
    async (files) => files.openItems(await files.pickLocalFiles()),
    'Mod+Shift+O',
  ),
  pickCommand('file.import', 'File...', importFiles, 'Mod+I'),
  pickCommand('file.importLocal', 'File from This Device...', async (files) =>
    files.openItems(await files.pickLocalFiles(), { activate: false }),
  ),
  audioCommand({
    id: 'file.appendCurrent',
    label: 'To Current...',
    enabled: (_, { files }) => files,
    async run(document, app) {
      for (const file of await pickAudioFiles(app)) {
        const [opened] = await app.files!.openItems([file], { activate: false });
        if (opened) await appendAndClose(app, document, opened);
      }
    },
  }),
  pickCommand('file.appendNew', 'To New...', async (files, app) => {
    const opened = await files.openItems(await pickAudioFiles(app), { activate: false });
    const first = opened.find((document) => document instanceof AudioDocument);
    for (const document of opened) if (document !== first) await appendAndClose(app, first, document);
    if (first) app.activate(first);
  }),
  {
    id: 'file.close',
    label: 'Close',
    shortcut: 'Mod+W',
    enabled: hasDocument,
    run: (app) => app.closeDocument(app.active),
  },
  {
    id: 'file.closeAll',
    label: 'Close All',
    shortcut: 'Mod+Shift+W',
    enabled: ({ documents }) => documents.length > 0,
    async run(app) {
      for (const document of app.documents) if (!(await app.closeDocument(document))) return;
    },
  },
  saveCommand('file.save', 'Save', {}, 'Mod+S'),
  saveCommand('file.saveAs', 'Save As...', { saveAs: true }, 'Mod+Shift+S'),
  saveCommand('file.saveCopy', 'Save a Copy...', { copy: true }),
  {
    id: 'file.saveAll',
    label: 'Save All',
    shortcut: 'Mod+Shift+Alt+S',
    enabled: ({ documents }) => documents.some(({ dirty }) => dirty),
    async run(app) {
      const { active } = app;
      for (const document of app.documents.filter(({ dirty }) => dirty)) {
        app.activate(document);
        await app.commands.run('file.save');
      }
      app.activate(active);
    },
  },
  {
    id: 'file.revert',
    label: 'Revert',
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
];

async function importFiles(files: FileService): Promise<void> {
  const items = files.isCloudSignedIn()
    ? await files.pickCloudFiles({ multiple: true })
    : await files.pickLocalFiles();
  await files.openItems(items, { activate: false });
}

/** Only audio is offered: a session or an archive has nothing to append. */
async function pickAudioFiles({ files }: App): Promise<File[]> {
  return files!.pickLocalFiles({ accept: files!.audioFileAccept });
}

async function appendAndClose(
  app: App,
  target: AudioDocument | undefined,
  source: AppDocument,
): Promise<void> {
  try {
    if (!target || !(source instanceof AudioDocument)) return;
    const clip = await conformRate(source.state, target);
    if (clip) target.apply('Append', insertAt(target.state, target.length, clip));
  } finally {
    await app.closeDocument(source, { force: true });
  }
}

/** Back to the saved state: where it stands in the history, or else as a new step. */
function revert(document: AppDocument): void {
  const { history, savedState } = document;
  const saved = history!.entries.findIndex(({ state }) => state === savedState);
  if (saved < 0 && savedState) document.apply?.('Revert', savedState);
  else history!.goTo(Math.max(0, saved));
}

function pickCommand(
  id: string,
  label: string,
  run: (files: FileService, app: App) => unknown,
  shortcut?: string,
): Command {
  return { id, label, shortcut, enabled: ({ files }) => files, run: (app) => run(app.files!, app) };
}

function saveCommand(
  id: string,
  label: string,
  options: { saveAs?: boolean; copy?: boolean },
  shortcut?: string,
): Command {
  return audioCommand({
    id,
    label,
    shortcut,
    enabled: (_, { files }) => files,
    run: (document, app) => app.files!.saveDocument(document, options),
  });
}
