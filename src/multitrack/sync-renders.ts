import type { App } from '../core/app';
import { isSession } from '../core/session';
import type { SessionDocument } from '../session/document';
import { clipRemixer } from '../session-work/music/remixer';
import { clipStretcher } from '../session-work/renders/stretcher';

/** Renders stretched and remixed clips again when their sources change, or when such clips are added. */
export function syncRenders(app: App): void {
  app.on('documents', () => {
    for (const session of app.documents.filter(isSession)) {
      syncClips(app, session);
      if (session.state.clips.some(({ remix }) => remix)) void clipRemixer(app, session).prepare();
    }
  });
  app.on('doc-change', (document, { kind }) => {
    if (isSession(document) && (kind === 'edit' || kind === 'history' || kind === 'graph')) {
      syncClips(app, document);
    }
  });
}

function syncClips(app: App, session: SessionDocument): void {
  const { clips } = session.state;
  if (clips.some(({ stretch }) => stretch)) clipStretcher(app, session).sync();
  if (clips.some(({ remix }) => remix)) clipRemixer(app, session).sync();
}
