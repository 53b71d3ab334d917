import type { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import type { AppDocument } from '../core/documents/document';
import type { FrameRange } from '../core/frame-range';
import { displayPath } from '../core/storage-place';
import { confirmDialog } from '../core/ui/dialog';
import { texts } from '../host/texts';
import type { ExportMode } from './export/export-defaults';
import { type ExportChoice, showExportDialog } from './export/export-dialog';
import { hasNewerFile } from './outdated-documents';
import { appFolder, cloudPathExists, ensureSignedIn, joinPath, storedVersion } from './sdk';

interface Target extends ExportChoice {
  /** Null for a download. */
  readonly folder: string | null;
  /** Asks before replacing a file that was stored there after the dialog. */
  confirm(): Promise<boolean>;
}

/** Shows the export dialog, again with the same input if the location can't be used. Null: cancelled. */
export async function askForTarget(
  app: App,
  document: AudioDocument,
  mode: ExportMode,
  { start, end }: FrameRange = { start: 0, end: document.length },
): Promise<Target | null> {
  let previous: ExportChoice | null = null;
  for (;;) {
    const choice = await showExportDialog(app, document, { mode, start, frames: end - start, previous });
    if (!choice) return null;
    const { location, fileName, options } = choice;
    if (location.type === 'download') return { ...choice, folder: null, confirm: async () => true };
    if (await ensureSignedIn()) {
      const folder = location.dir ?? (await appFolder());
      const path = joinPath(folder, fileName);
      const known = (await storedVersion(path)) ?? 0;
      const confirm = async () =>
        ((await storedVersion(path)) ?? 0) <= known || confirmReplace(fileName, folder);
      // Overwriting a file that has more channels needs a confirmation, too.
      const keepsChannels = options.channels >= document.channelCount;
      const isOwn = mode === 'saveAs' && path === document.source.path && keepsChannels;
      const isFree = isOwn
        ? await confirmNewest(document)
        : !(await cloudPathExists(path)) || (await confirmReplace(fileName, folder));
      if (isFree) return { ...choice, folder, confirm };
    } else {
      app.notify(`${texts.storageMissing}. ${texts.chooseDevice}`, { error: true });
    }
    previous = choice;
  }
}

/** Asks before overwriting a newer version of the document's own file, such as one that another tab has saved. */
export async function confirmNewest({
  name,
  source,
}: Pick<AppDocument, 'name' | 'source'>): Promise<boolean> {
  if (!(await hasNewerFile(source))) return true;
  return confirmDialog({
    title: 'Replace Newer File?',
    message: `"${name}" has been saved from somewhere else since it was opened here. Do you want to replace that newer version?`,
    confirm: 'Replace',
    danger: true,
  });
}

function confirmReplace(fileName: string, folder: string): Promise<boolean> {
  return confirmDialog({
    title: 'Replace File?',
    message: `"${fileName}" already exists in ${displayPath(folder)}. Do you want to replace it?`,
    confirm: 'Replace',
    danger: true,
  });
}
