import { audioCommand } from '../audio/audio-command';
import { AudioDocument } from '../audio/audio-document';
import { insertMarkersFrom } from '../audio/clipboard';
import { conformClip } from '../audio/conform-clip';
import { insertAt } from '../audio/edits';
import type { App } from '../core/app';
import type { Command } from '../core/command';
import type { AppDocument } from '../core/documents/document';
import type { FileService } from '../core/file-service';

/** Commands that open, import or append files from the storage or this device. */
export const openCommands: Command[] = [
  pickCommand('file.open', 'Open...', (files) => files.openFromPicker()),
  pickCommand('file.openLocal', 'Open from This Device...', async (files) =>
    files.openItems(await files.pickLocalFiles()),
  ),
  pickCommand('file.import', 'File...', importFiles),
  pickCommand('file.importLocal', 'File from This Device...', async (files) =>
    files.openItems(await files.pickLocalFiles(), { activate: false }),
  ),
  {
    id: 'file.importRaw',
    label: 'Raw Data...',
    run: async (app) => (await import('./import-raw')).importRawData(app),
  },
  audioCommand({
    id: 'file.appendCurrent',
    label: 'To Current...',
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
];

function pickCommand(id: string, label: string, run: (files: FileService, app: App) => unknown): Command {
  return { id, label, run: (app) => run(app.files!, app) };
}

async function importFiles(files: FileService): Promise<void> {
  const items = files.isCloudSignedIn()
    ? await files.pickCloudFiles({ multiple: true })
    : await files.pickLocalFiles();
  await files.openItems(items, { activate: false, isRecent: true });
}

/** Offers audio files only, since sessions and archives can't be appended. */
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
    const clip = await conformClip(source.state, target);
    if (!clip) return;
    const appended = insertAt(target.state, target.length, clip);
    if (await target.apply('Append', insertMarkersFrom(appended, source.state, target.length))) {
      app.setStatus(`Appended ${source.name} to ${target.name}`);
    }
  } finally {
    await app.closeDocument(source, { force: true });
  }
}
