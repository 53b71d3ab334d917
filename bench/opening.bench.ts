import { runInBrowser } from './browser';
import type { OpenSpeed } from './pages/open';
import { rawInput, timeCommand } from './recording';
import type { BenchEntry } from './run';

export const openAnHour: BenchEntry = {
  name: 'Open an hour-long MP3 while a file plays',
  goal: 'no sound missing',
  async run() {
    const { seconds, lost } = await runInBrowser<OpenSpeed>('open');
    const encoding = `${rawInput} -b:a 192k recording.mp3`;
    const reference = timeCommand('ffmpeg', '-i recording.mp3 -f null -', encoding);
    return `${seconds.toFixed(1)} s, ${lost.toFixed(0)} ms of sound missing (for ten minutes ${reference})`;
  },
};
