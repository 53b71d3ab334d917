import type { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import { nullIfCancelled } from '../core/command';
import { importsFolder } from '../core/storage-place';
import { confirmDialog } from '../core/ui/dialog';
import { typingPause } from '../core/ui/typing-pause';
import { downloadBlob } from './download';
import { formatName, getExportFormat } from './export/export-formats';
import type { ExportOptions } from './export/export-options';
import { cleanMetadata, metadataFields } from './formats/metadata';
import { readCloudFile } from './sdk';

const explainedImports = new WeakSet<App>();

/**
 * Explains, at the first Save of an imported file, that this writes to a copy in the browser and not to the original on
 * the device. Offers the new version as a download.
 */
export async function explainImportedFile(app: App, path: string, name: string): Promise<void> {
  if (!path.startsWith(`${importsFolder}/`) || explainedImports.has(app)) return;
  explainedImports.add(app);
  await typingPause();
  const download = await confirmDialog({
    title: 'Saved in This Browser',
    message: `"${name}" is saved in this browser. The file that you opened from your device is as it was. Do you want to download the saved one, too?`,
    confirm: 'Download',
    cancel: 'Not Now',
  });
  if (download) await nullIfCancelled(downloadBlob(await readCloudFile(path), name));
}

/** The last warning for each document, so that it is not repeated at every Save. */
const lastFieldWarnings = new WeakMap<AudioDocument, string>();

/** Warns about metadata fields that the file format can't store. */
export function warnOfUnsupportedFields(
  app: App,
  document: AudioDocument,
  { format, meta }: Pick<ExportOptions, 'format' | 'meta'>,
): void {
  const written = getExportFormat(format)!;
  const record = cleanMetadata(document.state.meta);
  const labels = metadataFields
    .filter(({ id }) => meta && record[id] && written.unsupportedFields?.includes(id))
    .map(({ label }) => label);
  const message = `${formatName(written)} files have no place for ${labels.join(', ')}.`;
  if (labels.length === 0 || lastFieldWarnings.get(document) === message) return;
  lastFieldWarnings.set(document, message);
  app.notify(message, { warning: true });
}
