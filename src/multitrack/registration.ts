import type { App } from '../core/app';
import { LazyModule } from '../core/lazy-module';
import { registerIcons } from '../core/ui/icons';
import type { SessionDocument } from '../session/document';
import { registerSoundAssistant } from './assistant/registration';
import { offerSessionBackups, registerSessionBackups, takesInBackups } from './backups/registration';
import { trackVisibilityMenu } from './commands/menus';
import { registerSessionCommands } from './commands/registration';
import { registerSessionOpeners, sessionExportCommands } from './files/registration';
import type { GrowingTake } from './recording/session-recorder';
import { rememberTools } from './remember-tools';
import { syncLinkedFiles } from './sync-linked-files';
import { syncSettings } from './sync-settings';
import { syncTempo } from './sync-tempo';
import { trackIcons } from './track-icons';

/** Registers the session document kind, with its panels and commands. The editor is loaded lazily. */
export function registerMultitrack(app: App): void {
  registerIcons(trackIcons);
  app.registerDocumentKind('session', {});
  const recorder = new LazyModule(async () => (await import('./session-editor')).attachSessionEditor(app));
  app.multitrack = {
    prepare: () => recorder.load(),
    toggleRecording: async (session) => (await recorder.load()).toggle(session),
    growingTake: (session) => recorder.module?.growingTake(session) ?? null,
    recordedTracks: (session) => recorder.module?.recordedTracks(session) ?? [],
    offerBackups: () => offerSessionBackups(app),
    takesInBackups: () => takesInBackups(app),
    deleteWithMedia: async (path, remove) =>
      (await import('./files/delete-media')).deleteWithMedia(path, remove),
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
  registerSessionOpeners();
  registerSessionBackups(app);
  syncLinkedFiles(app);
  syncSettings(app);
  rememberTools(app);
  syncTempo(app);
}

/** The interface to sessions for other parts of the program. */
export interface MultitrackService {
  /** Loads the session editor. Must be awaited before a session is added to the App. */
  prepare(): Promise<unknown>;
  /** Starts or stops recording on the armed tracks. */
  toggleRecording(session: SessionDocument): Promise<void>;
  growingTake(session: SessionDocument): GrowingTake | null;
  /** The tracks of the current recording, from the request for the input until its clips are added. */
  recordedTracks(session: SessionDocument): readonly string[];
  /** Offers to restore the unsaved sessions of earlier pages. */
  offerBackups(): Promise<void>;
  /** Returns the autosaved takes that are part of these sessions, which need not be offered separately. */
  takesInBackups(): Promise<ReadonlySet<string>>;
  /** Deletes a stored file or folder by calling `remove`. For a session, that also gets the paths of its media. */
  deleteWithMedia(path: string, remove: (media: readonly string[]) => Promise<void>): Promise<void>;
}

declare module '../core/services' {
  interface AppServices {
    multitrack?: MultitrackService;
  }
}
