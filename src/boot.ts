import { registerAnalysis } from './analysis/registration';
import { App } from './core/app';
import { registerWorkspaceCommands } from './core/dock/workspace-commands';
import { insecureText } from './core/failure-text';
import { registerHelp } from './core/help/commands';
import { registerWorkspacePanels } from './core/panels/registration';
import { registerCore } from './core/registration';
import { mountShell } from './core/shell/mount';
import { registerStatusFields } from './core/shell/status-fields';
import { confirmDialog } from './core/ui/dialog';
import { announce } from './core/ui/toast';
import { registerEffects } from './effect-ui/registration';
import { AudioEngine } from './engine/engine';
import { offerRecovery } from './files/autosave/registration';
import { registerFiles } from './files/registration';
import { ombrixSdk } from './files/sdk';
import { registerMultitrack } from './multitrack/registration';
import { registerVideo } from './multitrack/video/registration';
import { registerEditorPanels } from './panels/registration';
import { registerRecording } from './recording/registration';
import { registerSettings } from './settings/registration';
import { registerTimeline } from './timeline/registration';
import { registerEditor } from './waveform/registration';
import { registerSpectral } from './waveform/spectral/registration';

/** All features, in the order of registration. A later command replaces an earlier one with the same id. */
export const bootRegistrations: readonly ((app: App) => void)[] = [
  registerCore,
  registerTimeline,
  registerEditorPanels,
  registerEditor,
  registerSpectral,
  registerEffects,
  registerMultitrack,
  registerVideo,
  registerFiles,
  registerRecording,
  registerAnalysis,
  registerWorkspaceCommands,
  registerStatusFields,
  registerHelp,
  registerWorkspacePanels,
  registerSettings,
];

/** Features that a new window doesn't show. They are imported after the window is mounted. */
const deferredRegistrations = [
  async () => (await import('./multitrack/control-surface/registration')).registerControlSurface,
];

/** The commands that the host of a packaged app may run, such as the Stop button of its notification. */
const hostCommands: readonly unknown[] = ['file.open', 'file.save', 'transport.stop'];

/** Creates the App, registers all features, mounts the window, and listens to events of the host. */
export function boot(): void {
  const app = new App(new AudioEngine());
  for (const register of bootRegistrations) register(app);
  mountShell(app, document.getElementById('app')!);
  for (const load of deferredRegistrations) void load().then((register) => register(app));
  // Set without the event: screen readers would announce it, and phones would show it over the window.
  app.statusMessage = `Launched in ${(performance.now() / 1000).toFixed(2)} seconds`;
  app.on('status', (text, temporary) => text && !temporary && announce(text));
  if (!isSecureContext) app.notify(insecureText, { warning: true });
  void offerRecovery(app);
  ombrixSdk()?.ui?.onLaunchedWithItems?.((items) => app.files!.openItems(items));
  removeServiceWorkers();
  addEventListener('audio-native-command', async (event) => {
    const id = (event as CustomEvent).detail;
    if (hostCommands.includes(id) && (id !== 'file.open' || (await mayChooseFiles()))) app.commands.run(id);
  });
}

/**
 * Browsers only open a file chooser right after a user action in the page, and ignore other requests without an error.
 */
async function mayChooseFiles(): Promise<boolean> {
  if (navigator.userActivation.isActive) return true;
  return confirmDialog({ title: 'Open', message: 'Choose the files to open.', confirm: 'Choose...' });
}

/** Unregisters service workers of earlier versions, which would still serve the files of those versions. */
async function removeServiceWorkers(): Promise<void> {
  try {
    const registrations = (await navigator.serviceWorker?.getRegistrations()) ?? [];
    await Promise.all(registrations.map((registration) => registration.unregister()));
  } catch {
    // If the browser denies access to service workers, the page has none.
  }
}
