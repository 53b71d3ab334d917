import type { App } from '../core/app';
import type { Command } from '../core/command';
import type { AppDocument } from '../core/documents/document';
import { activeSession, isSession } from '../core/session';
import type { SessionDocument } from '../session/document';

/** Commands that close the audio files which sessions do, or do not, play. */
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

/** Closes one after the other, up to the first that the user keeps open. False when there was one. */
export async function closeDocuments(app: App, documents: readonly AppDocument[]): Promise<boolean> {
  for (const document of documents) if (!(await app.closeDocument(document))) return false;
  return true;
}

/** The audio files that no open session plays. */
export function unusedMediaDocuments(documents: readonly AppDocument[]): AppDocument[] {
  const used = playedDocuments(documents.filter(isSession));
  return documents.filter((document) => !isSession(document) && !used.has(document.id));
}

/** The audio files that this session plays and no other one does. */
export function sessionOnlyMedia(documents: readonly AppDocument[], session: SessionDocument): AppDocument[] {
  const used = playedDocuments([session]);
  const elsewhere = playedDocuments(documents.filter(isSession).filter((other) => other !== session));
  return documents.filter(({ id }) => used.has(id) && !elsewhere.has(id));
}

/** Ids of the documents behind the clips, also of those that were stretched or remixed. */
function playedDocuments(sessions: readonly SessionDocument[]): Set<string | null | undefined> {
  return new Set(
    sessions.flatMap(({ usedSources, pool }) => [...usedSources].map((id) => pool.get(id)?.docId)),
  );
}
