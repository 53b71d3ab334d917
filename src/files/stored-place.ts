import { type AudioDocument, openAudioDocuments } from '../audio/audio-document';
import type { App } from '../core/app';
import type { DocumentSource } from '../core/documents/document';
import { stripAudioExtension } from './export/export-names';
import { storedVersion } from './sdk';

/**
 * Whether a document's stored file is newer than the version that the document knows, as when another tab has saved
 * it.
 */
export async function hasNewerFile({ path, modified }: DocumentSource): Promise<boolean> {
  return Boolean(path && modified && ((await storedVersion(path)) ?? 0) > modified);
}

/** Turns a document into an unsaved one with another name, since its place has a newer file. */
export function leavePlace(app: App, document: AudioDocument): void {
  const stem = stripAudioExtension(document.name);
  document.source = { type: 'recovered' };
  document.rename(app.uniqueName(stem, document.name.slice(stem.length)));
  document.markSaved(null);
}

/**
 * Detaches open files from a place where a newer one is stored, so that this can be opened. It was saved by another
 * tab, or over the open ones.
 */
export async function makeWay(app: App, path: string): Promise<void> {
  for (const document of openAudioDocuments(app)) {
    const { source } = document;
    const isOlder = source.path === path && (await hasNewerFile(source));
    // It may have been saved meanwhile, or have become what is stored.
    if (isOlder && !document.saving && document.source === source) leavePlace(app, document);
  }
}
