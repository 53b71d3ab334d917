import type { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import { nullIfCancelled } from '../core/command';
import { importsFolder } from '../core/storage-place';
import { confirmDialog } from '../core/ui/dialog';
import { downloadBlob } from './download';
import { formatName, getExportFormat } from './export/export-formats';
import type { ExportOptions } from './export/export-options';
import { cleanMetadata, metadataFields } from './formats/metadata';
import { readCloudFile } from './sdk';

const toldAboutImports = new WeakSet<App>();

/**
 * What File > Open brought in is a copy in this browser, and Save writes to that. Says so the first time, and offers the
 * new version as a download.
 */
export async function explainImportedFile(app: App, path: string, name: string): Promise<void> {
  if (!path.startsWith(`${importsFolder}/`) || toldAboutImports.has(app)) return;
  toldAboutImports.add(app);
  const download = await confirmDialog({
    title: 'Saved in This Browser',
    message: `"${name}" is saved in this browser. The file that you opened from your device is as it was. Do you want to download the saved one, too?`,
    confirm: 'Download',
    cancel: 'Not Now',
  });
  if (download) await nullIfCancelled(downloadBlob(await readCloudFile(path), name));
}

/** What was said last about a document, so that it is not said at every Save. */
const namedFields = new WeakMap<AudioDocument, string>();

/** Names the texts that a file of this format has no place for. */
export function nameMissingFields(
  app: App,
  document: AudioDocument,
  { format, meta }: Pick<ExportOptions, 'format' | 'meta'>,
): void {
  const written = getExportFormat(format)!;
  const record = cleanMetadata(document.state.meta);
  const labels = metadataFields
    .filter(({ id }) => meta && record[id] && written.missingFields?.includes(id))
    .map(({ label }) => label);
  const message = `${formatName(written)} files have no place for ${labels.join(', ')}.`;
  if (labels.length === 0 || namedFields.get(document) === message) return;
  namedFields.set(document, message);
  app.notify(message, { warning: true });
}
