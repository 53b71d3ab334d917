import { AudioDocument, activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { Command } from '../../core/command';
import type { OpenItem } from '../../core/file-service';
import { activeSession, isSession } from '../../core/session';
import type { MenuItem } from '../../core/ui/menu-items';
import type { SessionDocument } from '../../session/document';
import { insertDocs, insertFiles } from '../../session-work/media/insert';
import { dropPosition } from '../view/lane-drop';
import { bindToSession, sessionView } from './session-command';

const videoAccept = 'video/*,.mp4,.m4v,.webm,.mkv,.mov';

/**
 * The minimum sample rate of automatically created sessions. A low rate of the first file would also limit all later
 * files and recordings.
 */
const minSessionRate = 44_100;

/** Commands that insert files into sessions. */
export const insertCommands: Command[] = [
  {
    id: 'mt.insertFiles',
    label: 'Insert Files...',
    enabled: (app, args) =>
      activeSession(app) || activeAudioDocument(app) || audioDocumentsIn(args?.docs).length > 0,
    async run(app, args) {
      const given = audioDocumentsIn(args?.docs);
      const audio = activeAudioDocument(app);
      const documents = given.length > 0 || !audio ? given : [audio];
      if (documents.length > 0) {
        const session = activeSession(app) ?? (await findOrCreateSession(app, documents[0].sampleRate));
        const position = session === app.active ? requestedPosition(app, args) : undefined;
        app.activate(session);
        await insertDocs(app, session, documents, position);
        revealSelectedTrack(app, session);
      } else {
        await pickAndInsert(app, app.files!.audioFileAccept, true);
      }
    },
  },
  {
    id: 'mt.addVideoTrack',
    label: 'Add Video Track...',
    ...bindToSession({
      enabled: ({ state }, { files }) => files && !state.video,
      run: (_, app) => pickAndInsert(app, videoAccept, false),
    }),
  },
  {
    id: 'edit.insertIntoSession',
    label: 'Into Multitrack Session',
    afterEdits: true,
    enabled: hasAudio,
    run: async (app) => insertActive(app, await findOrCreateSession(app, app.active!.sampleRate)),
  },
];

/** Menu items that insert the active file into one of the open sessions or into a new one. */
export function insertSessionMenuItems(app: App): MenuItem[] {
  const enabled = hasAudio(app);
  const sessions = app.documents.filter(isSession).map(
    (session): MenuItem => ({
      type: 'cmd',
      label: session.name,
      translate: 'no',
      enabled,
      run: () => insertActive(app, session),
    }),
  );
  const create = async () => insertActive(app, await createSession(app, app.active!.sampleRate));
  return [
    ...sessions,
    { type: 'sep' },
    { type: 'cmd', label: 'New Multitrack Session', enabled, run: create },
  ];
}

/** Returns the session that was opened last, or creates one for a file with this sample rate. */
async function findOrCreateSession(app: App, sampleRate: number): Promise<SessionDocument> {
  return app.documents.findLast(isSession) ?? createSession(app, sampleRate);
}

async function createSession(app: App, fileRate: number): Promise<SessionDocument> {
  await app.multitrack!.prepare();
  const { SessionDocument } = await import('../../session/document');
  const name = app.uniqueName('Untitled Session', '.qvsx');
  const sampleRate = Math.max(minSessionRate, fileRate);
  const autoCrossfade = app.prefs.get('autoCrossfade');
  return app.addDocument(new SessionDocument({ name, sampleRate, autoCrossfade }), { activate: false });
}

function hasAudio(app: App): boolean {
  return (activeAudioDocument(app)?.length ?? 0) > 0;
}

/** Inserts the active file or its selected range. */
async function insertActive(app: App, session: SessionDocument): Promise<void> {
  const document = activeAudioDocument(app);
  if (!document) return;
  const { start, end } = document.selection;
  const range = document.hasSelection ? ([start, end] as const) : undefined;
  app.activate(session);
  await insertDocs(app, session, [document], { range });
  revealSelectedTrack(app, session);
}

/** Scrolls to the selected track. Inserted clips may be on another track than requested, if that had no space. */
export function revealSelectedTrack(app: App, { selectedTrack }: SessionDocument): void {
  if (selectedTrack) sessionView(app)?.revealTrack(selectedTrack);
}

async function pickAndInsert(app: App, accept: string, multiple: boolean): Promise<void> {
  const session = activeSession(app)!;
  const files = app.files!;
  const chosen: readonly OpenItem[] = files.isCloudSignedIn()
    ? await files.pickCloudFiles({ accept, multiple })
    : await files.pickLocalFiles({ accept, multiple });
  if (chosen.length === 0) return;
  await insertFiles(app, session, chosen);
  revealSelectedTrack(app, session);
}

/** Returns the drop position in the active session, if the arguments contain a point of the window. */
function requestedPosition(app: App, { clientX, clientY }: Record<string, unknown> = {}) {
  const view = sessionView(app);
  if (!view || typeof clientX !== 'number' || typeof clientY !== 'number') return undefined;
  return dropPosition(view, { clientX, clientY });
}

function audioDocumentsIn(documents: unknown): AudioDocument[] {
  return Array.isArray(documents) ? documents.filter((given) => given instanceof AudioDocument) : [];
}
