import { activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { Command } from '../../core/command';
import { spokenSwitch } from '../../core/setting-switch';

const fftSizes = [256, 512, 1024, 2048, 4096, 8192];

/** Commands on the spectral display. They come with it. */
export const spectralCommands: Command[] = [
  resolutionCommand('view.specResolutionUp', 'Increase Spectral Resolution', 1),
  resolutionCommand('view.specResolutionDown', 'Decrease Spectral Resolution', -1),
  scaleCommand('view.specMoreLog', 'Spectral Scale One Step More Logarithmic', true),
  scaleCommand('view.specMoreLinear', 'Spectral Scale One Step More Linear', false),
  spokenSwitch('prefs.toggleSpectralPlaySelected', 'Play Only Selected Frequencies', 'spectralPlaySelected'),
];

function showsSpectrum(app: App): boolean {
  return activeAudioDocument(app) !== null && app.prefs.get('spectralDisplay');
}

function resolutionCommand(id: string, label: string, step: 1 | -1): Command {
  const next = ({ prefs }: App) => {
    const size = fftSizes.indexOf(prefs.get('spectralSettings').fft);
    return fftSizes[(size < 0 ? fftSizes.indexOf(2048) : size) + step];
  };
  return {
    id,
    label,
    enabled: (app) => showsSpectrum(app) && next(app),
    run(app) {
      const fft = next(app);
      app.prefs.set('spectralSettings', { ...app.prefs.get('spectralSettings'), fft });
      app.setStatus(`Spectral resolution: ${fft} bands`);
    },
  };
}

function scaleCommand(id: string, label: string, logarithmic: boolean): Command {
  return {
    id,
    label,
    enabled: (app) => showsSpectrum(app) && app.prefs.get('spectralLog') !== logarithmic,
    run: ({ prefs }) => prefs.set('spectralLog', logarithmic),
  };
}
