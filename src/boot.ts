import { registerAnalysis } from './analysis/registration';
import { App } from './core/app';
import { registerWorkspaceCommands } from './core/dock/workspace-commands';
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

/** Features attach themselves in this order; a later command of the same id replaces the earlier one. */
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

/** Features that new windows show nothing of. Their scripts come once the window stands. */
const lateRegistrations = [
  async () => (await import('./multitrack/control-surface/registration')).registerControlSurface,
];

/** The commands that the host of a packaged app may ask for, such as its notification's Stop button. */
const hostCommands: readonly unknown[] = ['file.open', 'file.save', 'transport.stop'];

/** Makes the App, lets every feature attach, mounts the window, and then listens to the outside. */
export function boot(): void {
  const app = new App(new AudioEngine());
  for (const register of bootRegistrations) register(app);
  mountShell(app, document.getElementById('app')!);
  for (const load of lateRegistrations) void load().then((register) => register(app));
  // No news: it is neither read out nor laid over a phone's window.
  app.statusMessage = `Launched in ${(performance.now() / 1000).toFixed(2)} seconds`;
  app.on('status', (text, temporary) => text && !temporary && announce(text));
  void offerRecovery(app);
  ombrixSdk()?.ui?.onLaunchedWithItems?.((items) => app.files!.openItems(items));
  removeServiceWorkers();
  addEventListener('audio-native-command', async (event) => {
    const id = (event as CustomEvent).detail;
    if (hostCommands.includes(id) && (id !== 'file.open' || (await mayChooseFiles()))) app.commands.run(id);
  });
}

/** Browsers open their file chooser only for who has just pressed something in the page, and else say nothing. */
async function mayChooseFiles(): Promise<boolean> {
  if (navigator.userActivation.isActive) return true;
  return confirmDialog({ title: 'Open', message: 'Choose the files to open.', confirm: 'Choose...' });
}

/** A worker of an older version would go on answering with that version's files. */
async function removeServiceWorkers(): Promise<void> {
  try {
    const registrations = (await navigator.serviceWorker?.getRegistrations()) ?? [];
    await Promise.all(registrations.map((registration) => registration.unregister()));
  } catch {
    // Where the browser does not let the page ask, there is none of ours either.
  }
}
