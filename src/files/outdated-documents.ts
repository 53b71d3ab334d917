import { type AudioDocument, openAudioDocuments } from '../audio/audio-document';
import type { App } from '../core/app';
import type { DocumentSource } from '../core/documents/document';
import { stripAudioExtension } from './export/export-names';
import { storedVersion } from './sdk';

/**
 * Whether a document's stored file is newer than the version that was opened, for example because another tab has saved
 * it.
 */
export async function hasNewerFile({ path, modified }: DocumentSource): Promise<boolean> {
  return Boolean(path && modified && ((await storedVersion(path)) ?? 0) > modified);
}

/** Makes a document an unsaved one with a new name, because its path now contains a newer file. */
export function detachFromFile(app: App, document: AudioDocument): void {
  const stem = stripAudioExtension(document.name);
  document.source = { type: 'recovered' };
  document.rename(app.uniqueName(stem, document.name.slice(stem.length)));
  document.markSaved(null);
}

/** Detaches open documents from a path that contains a newer file, so that this can be opened. */
export async function detachOutdated(app: App, path: string): Promise<void> {
  for (const document of openAudioDocuments(app)) {
    const { source } = document;
    const isOlder = source.path === path && (await hasNewerFile(source));
    // The document may have been saved or reloaded meanwhile.
    if (isOlder && !document.saving && document.source === source) detachFromFile(app, document);
  }
}
