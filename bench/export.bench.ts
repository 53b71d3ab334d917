import { runInBrowser } from './browser';
import type { ExportSpeed } from './pages/export';
import type { BenchEntry } from './run';

export const exportFiles: BenchEntry = {
  name: 'Export ten minutes of stereo as a file',
  goal: 'at least 100 times faster than it plays for WAV and FLAC, 50 times for MP3, and no frame of the page late',
  async run() {
    const results = await runInBrowser<ExportSpeed[]>('export');
    return results
      .map(
        ({ format, speed, longestFrame }) =>
          `${format} ${speed.toFixed(0)} times, longest frame ${longestFrame.toFixed(0)} ms`,
      )
      .join('; ');
  },
};
