import type { App } from '../core/app';
import type { Command } from '../core/command';
import type { AppDocument } from '../core/documents/document';
import { activeSession, isSession } from '../core/session';
import type { SessionDocument } from '../session/document';

/** Commands that close audio files by whether open sessions use them. */
export const sessionMediaCommands: Command[] = [
  {
    id: 'file.closeUnused',
    label: 'Close Unused Media',
    enabled: ({ documents }) => documents.some(isSession) && unusedMediaDocuments(documents).length > 0,
    run: (app) => closeDocuments(app, unusedMediaDocuments(app.documents)),
  },
  {
    id: 'file.closeSessionMedia',
    label: 'Close Session and its Media',
    enabled: activeSession,
    async run(app) {
      const session = activeSession(app)!;
      const media = sessionOnlyMedia(app.documents, session);
      if (await app.closeDocument(session)) await closeDocuments(app, media);
    },
  },
];

/** Closes documents in order. Stops and returns false when the user keeps one open. */
export async function closeDocuments(app: App, documents: readonly AppDocument[]): Promise<boolean> {
  for (const document of documents) if (!(await app.closeDocument(document))) return false;
  return true;
}

/** Returns the audio files that no open session uses. */
export function unusedMediaDocuments(documents: readonly AppDocument[]): AppDocument[] {
  const used = playedDocumentIds(documents.filter(isSession));
  return documents.filter((document) => !isSession(document) && !used.has(document.id));
}

/** Returns the audio files that only this session uses. */
export function sessionOnlyMedia(documents: readonly AppDocument[], session: SessionDocument): AppDocument[] {
  const used = playedDocumentIds([session]);
  const elsewhere = playedDocumentIds(documents.filter(isSession).filter((other) => other !== session));
  return documents.filter(({ id }) => used.has(id) && !elsewhere.has(id));
}

/** Returns the ids of the documents that clips use, including the originals of stretched or remixed clips. */
function playedDocumentIds(sessions: readonly SessionDocument[]): Set<string | null | undefined> {
  return new Set(
    sessions.flatMap(({ usedSources, pool }) => [...usedSources].map((id) => pool.get(id)?.docId)),
  );
}
