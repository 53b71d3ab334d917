import { runInBrowser } from './browser';
import type { SpectralTimes } from './pages/spectral';
import type { BenchEntry } from './run';

export const spectral: BenchEntry = {
  name: 'Show an hour of stereo as a spectrogram, and edit frequencies in a minute of it',
  goal: 'a new window complete within 300 ms; an edit under 1 s, which never holds the page for long',
  async run() {
    const { windows, edit, maxBlockedMs, reference } = await runInBrowser<SpectralTimes>('spectral');
    const slowest = windows.reduce((a, b) => (a.ms > b.ms ? a : b));
    return (
      `${slowest.ms.toFixed(0)} ms at worst, with ${slowest.seconds} s in view; ` +
      `edit ${edit.toFixed(0)} ms, page held for ${maxBlockedMs.toFixed(0)} ms ` +
      `(the spectra of a minute on one thread: ${reference.toFixed(0)} ms)`
    );
  },
};
