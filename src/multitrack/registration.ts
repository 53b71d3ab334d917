import type { App } from '../core/app';
import { LateScript } from '../core/late-script';
import { registerIcons } from '../core/ui/icons';
import type { MenuEntry } from '../core/ui/menu-items';
import { propertySections } from '../panels/property-sections';
import type { SessionDocument } from '../session/document';
import { type InsertPlace, insertDocs, insertFiles } from '../session-work/media/insert';
import { registerSoundAssistant } from './assistant/registration';
import { offerSessionBackups, registerSessionBackups, takesInBackups } from './backups/registration';
import { clipMenuItems, laneMenuItems, trackMenuItems, trackVisibilityMenu } from './commands/menus';
import { registerSessionCommands } from './commands/registration';
import { registerSessionOpeners, sessionExportCommands } from './files/registration';
import { followApp } from './followers';
import { sessionPropertiesSection } from './properties/section';
import type { GrowingTake } from './recording/session-recorder';
import { trackIcons } from './track-icons';

/** Makes sessions a kind of document, with everything that acts on them. */
export function registerMultitrack(app: App): void {
  registerIcons(trackIcons);
  app.registerDocumentKind('session', {});
  const recorder = new LateScript(async () => (await import('./session-editor')).attachSessionEditor(app));
  app.multitrack = {
    prepare: () => recorder.fetch(),
    toggleRecording: async (session) => (await recorder.fetch()).toggle(session),
    growingTake: (session) => recorder.part?.growingTake(session) ?? null,
    recordedTracks: (session) => recorder.part?.recordedTracks(session) ?? [],
    clipMenu: clipMenuItems,
    laneMenu: laneMenuItems,
    trackMenu: trackMenuItems,
    insertDocs: (session, documents, place) => insertDocs(app, session, documents, place),
    insertFiles: (session, items, place) => insertFiles(app, session, items, place),
    offerBackups: () => offerSessionBackups(app),
    takesInBackups: () => takesInBackups(app),
  };
  app.registerPanel({
    id: 'mixer',
    title: 'Mixer',
    create: async (app) => (await import('./mixer/mixer-panel')).createMixerPanel(app),
    near: ['editor'],
  });
  app.registerPanel({
    id: 'trackPanner',
    title: 'Track Panner',
    create: async (app) => (await import('./panner/track-panner-panel')).createTrackPannerPanel(app),
    near: ['properties', 'assistant', 'effects'],
  });
  app.registerPanel({
    id: 'tracks',
    title: 'Tracks',
    create: async (app) => (await import('./tracks/tracks-panel')).createTracksPanel(app),
    near: ['files', 'media'],
    menu: () => trackVisibilityMenu,
  });
  registerSoundAssistant(app);
  registerSessionCommands(app);
  app.commands.register(sessionExportCommands);
  propertySections.add(sessionPropertiesSection);
  registerSessionOpeners();
  registerSessionBackups(app);
  followApp(app);
}

/** What other rooms ask of sessions, and the menus that its parts open. */
export interface MultitrackService {
  /** Fetches the editor of sessions. Whoever brings a session into the App awaits it before. */
  prepare(): Promise<unknown>;
  readonly clipMenu?: readonly MenuEntry[];
  /** Of an empty place on a lane, or of the whole track. */
  laneMenu?(frame?: number): readonly MenuEntry[];
  readonly trackMenu?: readonly MenuEntry[];
  /** Records into the armed tracks, or ends that. */
  toggleRecording(session: SessionDocument): Promise<void>;
  growingTake(session: SessionDocument): GrowingTake | null;
  /** The tracks that a take is for, from the request for the input until its clips are there. */
  recordedTracks(session: SessionDocument): readonly string[];
  insertDocs(
    session: SessionDocument,
    documents: Parameters<typeof insertDocs>[2],
    place?: InsertPlace,
  ): Promise<string[]>;
  insertFiles(
    session: SessionDocument,
    items: Parameters<typeof insertFiles>[2],
    place?: InsertPlace,
  ): Promise<string[]>;
  /** Offers the sessions that an earlier page has left unsaved. */
  offerBackups(): Promise<void>;
  /** The autosaved takes that come back with them. */
  takesInBackups(): Promise<ReadonlySet<string>>;
}

declare module '../core/services' {
  interface AppServices {
    multitrack?: MultitrackService;
  }
}
