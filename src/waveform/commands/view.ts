import { audioCommand } from '../../audio/audio-command';
import type { Command } from '../../core/command';
import { scrollModeCommand, switchCommand } from '../../core/setting-switch';

const amplitudeStep = 1.5;

export const viewCommands: Command[] = [
  switchCommand('view.hud', 'Show HUD', 'hud'),
  switchCommand('view.clipFadeHandles', 'Show Fade Handles', 'clipFadeHandles'),
  switchCommand('view.waveLayered', 'Layered', 'waveLayered'),
  switchCommand('view.waveUniqueColors', 'Uniquely Colored', 'waveUniqueColors'),
  scrollModeCommand('prefs.toggleScrollWave', 'scrollWave', 'Waveform'),
  audioCommand({
    id: 'view.zoomInAmp',
    label: 'Zoom In (Amplitude)',
    afterEdits: false,
    autoRepeats: true,
    run: (document) => document.setAmp(document.view.amp * amplitudeStep),
  }),
  audioCommand({
    id: 'view.zoomOutAmp',
    label: 'Zoom Out (Amplitude)',
    afterEdits: false,
    autoRepeats: true,
    run: (document) => document.setAmp(document.view.amp / amplitudeStep),
  }),
];
