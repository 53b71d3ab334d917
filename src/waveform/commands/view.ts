import { audioCommand } from '../../audio/audio-command';
import type { Command } from '../../core/command';
import { scrollSwitch, switchCommand } from '../../core/setting-switch';

const amplitudeStep = 1.5;

export const viewCommands: Command[] = [
  switchCommand('view.hud', 'Show HUD', 'hud'),
  switchCommand('view.clipFadeHandles', 'Show Fade Handles', 'clipFadeHandles'),
  switchCommand('view.waveLayered', 'Layered', 'waveLayered'),
  switchCommand('view.waveUniqueColors', 'Uniquely Colored', 'waveUniqueColors'),
  scrollSwitch('prefs.toggleScrollWave', 'scrollWave', 'Waveform'),
  audioCommand({
    id: 'view.zoomInAmp',
    label: 'Zoom In (Amplitude)',
    afterEdits: false,
    goesOnWhileHeld: true,
    run: (document) => document.setAmp(document.view.amp * amplitudeStep),
  }),
  audioCommand({
    id: 'view.zoomOutAmp',
    label: 'Zoom Out (Amplitude)',
    afterEdits: false,
    goesOnWhileHeld: true,
    run: (document) => document.setAmp(document.view.amp / amplitudeStep),
  }),
];
