import { runInBrowser } from './browser';
import type { ExportSpeed } from './pages/export';
import { minutes } from './recording';
import type { BenchEntry } from './run';
import { rawInput, timeCommand } from './time-command';

export const exportFiles: BenchEntry = {
  name: 'Export ten minutes of stereo as a file',
  goal: 'at least 100 times faster than it plays for WAV and FLAC, 50 times for MP3, and no frame of the page late',
  async run() {
    const results = await runInBrowser<ExportSpeed[]>('export');
    const references = new Map([
      ['flac', timeCommand('ffmpeg', `${rawInput} result.flac`)],
      ['mp3', timeCommand('ffmpeg', `${rawInput} -b:a 192k result.mp3`)],
    ]);
    return results
      .map(({ format, speed, maxFrameMs }) => {
        const time = `${((60 * minutes) / speed).toFixed(2)} s, ${speed.toFixed(0)} times`;
        const reference = references.has(format) ? ` (${references.get(format)})` : '';
        return `${format} ${time}${reference}, longest frame ${maxFrameMs.toFixed(0)} ms`;
      })
      .join('; ');
  },
};
