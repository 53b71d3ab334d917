import { AudioDocument, openAudioDocuments } from '../audio/audio-document';
import type { App } from '../core/app';
import { isSession } from '../core/session';
import type { SessionDocument } from '../session/document';
import { linkedSources, resyncDocumentSources, resyncSession } from '../session-work/media/linked-sources';
import {
  markSavedMedia,
  releaseConvertedAudio,
  relinkMedia,
  reloadStoredMedia,
  revertUnsavedEdits,
} from '../session-work/media/media-files';

/** Keeps the clips of sessions in sync with their open audio files. */
export function syncLinkedFiles(app: App): void {
  app.on('doc-change', (document, { kind }) => {
    if (!(document instanceof AudioDocument)) return;
    if (kind === 'edit' || kind === 'history') resyncDocumentSources(app, document);
    if (kind === 'saved') markSavedMedia(app, document);
  });
  app.on('stored-file-change', (path, reloading) => reloadStoredMedia(app, path, reloading));
  const known = new WeakSet<SessionDocument>();
  let files: readonly AudioDocument[] = [];
  app.on('documents', () => {
    const closed = files.filter((file) => !app.documents.includes(file));
    files = openAudioDocuments(app);
    for (const file of closed) {
      revertUnsavedEdits(app, file);
      void releaseConvertedAudio(app, file);
    }
    for (const session of app.documents.filter(isSession)) {
      if (!known.has(session)) {
        session.linkedFiles = () =>
          openAudioDocuments(app).filter((file) => linkedSources(session, file).length > 0);
        resyncSession(app, session);
      }
      relinkMedia(app, session);
      known.add(session);
    }
  });
}
