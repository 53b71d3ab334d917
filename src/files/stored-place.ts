import { type AudioDocument, openAudioDocuments } from '../audio/audio-document';
import type { App } from '../core/app';
import type { DocumentSource } from '../core/documents/document';
import { stripAudioExtension } from './export/export-names';
import { storedVersion } from './sdk';

/** Whether a stored file has been written since a document was as it is there, such as by another tab. */
export async function hasNewerFile({ path, modified }: DocumentSource): Promise<boolean> {
  return Boolean(path && modified && ((await storedVersion(path)) ?? 0) > modified);
}

/** Leaves a document's place to the newer file there. The document goes on as an unsaved one with a name of its own. */
export function leavePlace(app: App, document: AudioDocument): void {
  const stem = stripAudioExtension(document.name);
  document.source = { type: 'recovered' };
  document.rename(app.uniqueName(stem, document.name.slice(stem.length)));
  document.markSaved(null);
}

/**
 * Has open files leave their place to what is stored there when that is newer: another one was saved over them, or another
 * tab has saved its own. Whoever opens the stored file wants none of them.
 */
export async function makeWay(app: App, path: string): Promise<void> {
  for (const document of openAudioDocuments(app)) {
    const { source } = document;
    const isOlder = source.path === path && (await hasNewerFile(source));
    // It may have been saved meanwhile, or have become what is stored.
    if (isOlder && !document.saving && document.source === source) leavePlace(app, document);
  }
}
