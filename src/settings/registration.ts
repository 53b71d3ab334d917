/*
 * Connects the settings to the parts of the app that hold their own copies. `registerSettings`
 * applies all of them once, then listens for changes and passes each on according to its key. It
 * also starts the memory and file syncing features and registers the commands for settings.
 * Dialogs and file handling are imported only when their command runs.
 */
import type { App } from '../core/app';
import { nullIfCancelled } from '../core/command';
import { markerPrefs } from '../core/documents/marker-prefs';
import type { Prefs } from '../core/prefs';
import { switchWithStatus } from '../core/setting-switch';
import { rackOptions } from '../effects/rack/rack-chain';
import { setResamplerSettings } from '../engine/resampler-settings';
import { syncFiles } from './file-sync';
import { limitHistoryMemory, warnOfMemory } from './memory-warning';
import { preferenceCommands } from './preferences/commands';

/**
 * A change to one of these makes the app sync its audio graph.
 */
const graphKeys = new Set(['panLaw', 'panLawDb', 'fxProcessBypassed']);
const deviceKeys = new Set(['latencyHint', 'outputMap', 'inputMap', 'outputDevice']);

/** Applies settings to everything that keeps a copy of them: the engine, markers, the resampler and shortcuts. */
export function registerSettings(app: App): void {
  const { commands, prefs } = app;
  // The listener below only hears of later changes, so the current values have to be applied
  // first.
  applyModuleSettings(prefs);
  applyDeviceSettings(app);
  app.on('prefs', (key) => {
    // Must run before `syncGraph`: `fxProcessBypassed` is also a graph key, and `rackOptions`
    // should hold its new value by then.
    applyModuleSettings(prefs);
    if (graphKeys.has(key)) app.syncGraph();
    if (key === 'shortcuts') commands.reloadShortcuts();
    // One changed key applies all four device settings again.
    if (deviceKeys.has(key)) applyDeviceSettings(app);
  });
  warnOfMemory(app);
  limitHistoryMemory(app);
  syncFiles(app);
  const label = 'Application Settings...';
  const enabled = () => app.files;
  const showShortcuts = async () => (await import('./shortcuts/dialog')).showShortcutsDialog(app);
  commands.register([
    ...preferenceCommands,
    { id: 'edit.keyboardShortcuts', label: 'Keyboard Shortcuts...', once: true, run: showShortcuts },
    { id: 'help.shortcuts', label: 'Keyboard Shortcuts', once: true, run: showShortcuts },
    {
      id: 'file.importSettings',
      label,
      enabled,
      run: async (app) => (await import('./import-settings')).importSettings(app),
    },
    {
      id: 'file.exportSettings',
      label,
      enabled,
      run: async (app) => nullIfCancelled((await import('./import-settings')).exportSettings(app)),
    },
    switchWithStatus(
      'prefs.toggleSyncFiles',
      'Keep Playhead, Selection and Zoom in Sync Across Files',
      'syncFiles',
    ),
  ]);
}

function applyModuleSettings(prefs: Prefs): void {
  markerPrefs.undo = prefs.get('markerUndo');
  // A name of only spaces counts as empty and becomes `Marker`.
  markerPrefs.name = prefs.get('markerName').trim() || 'Marker';
  markerPrefs.lock = prefs.get('markerLock');
  rackOptions.processBypassed = prefs.get('fxProcessBypassed');
  setResamplerSettings({ quality: prefs.get('srcQuality'), filter: prefs.get('srcFilter') });
}

function applyDeviceSettings({ engine, prefs }: App): void {
  engine.setLatencyHint(prefs.get('latencyHint') || 'interactive');
  engine.setOutputMap(prefs.get('outputMap'));
  engine.setInputMap(prefs.get('inputMap'));
  engine.setSink(prefs.get('outputDevice'));
}
