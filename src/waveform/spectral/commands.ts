import { audioCommand, isNotRecording } from '../../audio/audio-command';
import { activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { Command } from '../../core/command';
import { isSession } from '../../core/session';
import { switchWithStatus } from '../../core/setting-switch';
import { announce } from '../../core/ui/toast';
import { getSpectralSelection } from './selection';
import {
  clampBrushOpacity,
  clampBrushSize,
  getSpectralSettings,
  setSpectralSettings,
  spectralFftSizes,
} from './settings';
import { resetFrequency, zoomFrequency } from './view-range';

const zoomStep = 0.6;
const sizeStep = 1.25;
const opacityStep = 0.1;

/** The commands of the spectral display and of spectral selections. */
export const spectralCommands: Command[] = [
  {
    id: 'view.spectral',
    label: 'Show Spectral Frequency Display',
    enabled: showsNoSession,
    checked: ({ prefs }) => prefs.get('spectralDisplay'),
    run({ prefs }) {
      prefs.toggle('spectralDisplay');
      announce(`Spectral frequency display ${prefs.get('spectralDisplay') ? 'shown' : 'hidden'}`);
    },
  },
  {
    id: 'view.spectralPitch',
    label: 'Show Spectral Pitch Display',
    enabled: showsNoSession,
    checked: showsPitch,
    run(app) {
      const on = !showsPitch(app);
      app.prefs.set('spectralPitch', on);
      if (on && !app.prefs.get('spectralDisplay')) app.prefs.set('spectralDisplay', true);
      announce(`Pitch contour ${on ? 'shown' : 'hidden'}`);
    },
  },
  scaleCommand('view.specLog', 'Logarithmic', true),
  scaleCommand('view.specLinear', 'Linear', false),
  stepScaleCommand('view.specMoreLog', 'Spectral Scale One Step More Logarithmic', true),
  stepScaleCommand('view.specMoreLinear', 'Spectral Scale One Step More Linear', false),
  resolutionCommand('view.specResolutionUp', 'Increase Spectral Resolution', 1),
  resolutionCommand('view.specResolutionDown', 'Decrease Spectral Resolution', -1),
  audioCommand({
    id: 'view.zoomInFreq',
    label: 'Zoom In (Frequency)',
    afterEdits: false,
    autoRepeats: true,
    enabled: (_, app) => showsSpectrum(app),
    run: (document, app) => zoomFrequency(app, document, zoomStep),
  }),
  audioCommand({
    id: 'view.zoomOutFreq',
    label: 'Zoom Out (Frequency)',
    afterEdits: false,
    autoRepeats: true,
    enabled: (_, app) => showsSpectrum(app),
    run: (document, app) => zoomFrequency(app, document, 1 / zoomStep),
  }),
  audioCommand({
    id: 'view.zoomFullFreq',
    label: 'Zoom Out Full (Frequency)',
    afterEdits: false,
    enabled: (_, app) => showsSpectrum(app),
    run: (document, app) => resetFrequency(app, document),
  }),
  audioCommand({
    id: 'spectral.selectRange',
    label: 'Spectral Selection...',
    enabled: (_, app) => showsSpectrum(app),
    run: async (document, app) =>
      (await import('./selection-dialog')).openSpectralSelectionDialog(app, document),
  }),
  audioCommand({
    id: 'edit.bandSplitter',
    label: 'Frequency Band Splitter...',
    once: true,
    run: async (document, app) =>
      (await import('./band-splitter/split-file')).splitIntoBandFiles(document, app),
  }),
  brushCommand('spectral.brushSmaller', 'Decrease Brush Size', { size: 1 / sizeStep }),
  brushCommand('spectral.brushLarger', 'Increase Brush Size', { size: sizeStep }),
  brushCommand('spectral.opacityDown', 'Decrease Brush Opacity', { opacity: -opacityStep }),
  brushCommand('spectral.opacityUp', 'Increase Brush Opacity', { opacity: opacityStep }),
  audioCommand({
    id: 'fx.autoHeal',
    label: 'Auto Heal Selection',
    repeatable: true,
    enabled: (document, app) =>
      isNotRecording(document, app) && (document.hasSelection || getSpectralSelection(app, document)),
    run: async (document, app) => (await import('./healing')).autoHeal(document, app),
  }),
  switchWithStatus(
    'prefs.toggleSpectralPlaySelected',
    'Play Only Selected Frequencies',
    'spectralPlaySelected',
  ),
];

export function showsSpectrum(app: App): boolean {
  return activeAudioDocument(app) !== null && app.prefs.get('spectralDisplay');
}

function showsNoSession({ active }: App): boolean {
  return !isSession(active);
}

function showsPitch({ prefs }: App): boolean {
  return prefs.get('spectralPitch') && prefs.get('spectralDisplay');
}

function resolutionCommand(id: string, label: string, step: 1 | -1): Command {
  const next = ({ prefs }: App) =>
    spectralFftSizes[spectralFftSizes.indexOf(getSpectralSettings(prefs).fft) + step];
  return {
    id,
    label,
    autoRepeats: true,
    enabled: (app) => showsSpectrum(app) && next(app),
    run(app) {
      const fft = next(app);
      setSpectralSettings(app.prefs, { fft });
      app.setStatus(`Spectral resolution: ${fft} bands`);
    },
  };
}

function scaleCommand(id: string, label: string, logarithmic: boolean): Command {
  return {
    id,
    label,
    checked: ({ prefs }) => prefs.get('spectralLog') === logarithmic,
    run: ({ prefs }) => prefs.set('spectralLog', logarithmic),
  };
}

/** Steps between the scales, for keys that go up and down. With only two scales, one step is enough. */
function stepScaleCommand(id: string, label: string, logarithmic: boolean): Command {
  return {
    id,
    label,
    enabled: (app) => showsSpectrum(app) && app.prefs.get('spectralLog') !== logarithmic,
    run: ({ prefs }) => prefs.set('spectralLog', logarithmic),
  };
}

function brushCommand(id: string, label: string, { size = 1, opacity = 0 }): Command {
  return {
    id,
    label,
    autoRepeats: true,
    enabled: (app) => showsSpectrum(app) && (app.tool === 'brush' || app.tool === 'heal'),
    run(app) {
      const { brushSize, brushOpacity } = getSpectralSettings(app.prefs);
      const newSize = clampBrushSize(Math.round(brushSize * size));
      const newOpacity = clampBrushOpacity(Math.round((brushOpacity + opacity) * 100) / 100);
      const percent = Math.round(newOpacity * 100);
      setSpectralSettings(app.prefs, { brushSize: newSize, brushOpacity: newOpacity });
      app.setStatus(`Brush size ${newSize} px, opacity ${percent}%`);
    },
  };
}
