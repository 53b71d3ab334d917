import { runInBrowser } from './browser';
import type { FormatSpeed } from './pages/formats';
import type { OpenSpeed } from './pages/open';
import type { BenchEntry } from './run';
import { rawInput, timeCommand } from './time-command';

export const openFormats: BenchEntry = {
  name: 'Open ten minutes of stereo, and a song of four, in each format',
  goal: 'at most 1.5 times (WAV), 2 times (FLAC, MP3) and 3 times (Opus) what copying the samples once takes; songs within 300 ms',
  async run() {
    const results = await runInBrowser<FormatSpeed[]>('formats');
    return results
      .map(({ format, song, tenMinutes, copy }) => {
        const times = (tenMinutes / copy).toFixed(1);
        return `${format} ${tenMinutes.toFixed(0)} ms, ${times} times; a song ${song.toFixed(0)} ms`;
      })
      .join('\n  ');
  },
};

export const openAnHour: BenchEntry = {
  name: 'Open an hour-long MP3 while a file plays',
  goal: 'no sound missing',
  async run() {
    const { seconds, dropoutMs } = await runInBrowser<OpenSpeed>('open');
    const encoding = `${rawInput} -b:a 192k recording.mp3`;
    const reference = timeCommand('ffmpeg', '-i recording.mp3 -f null -', encoding);
    return `${seconds.toFixed(1)} s, ${dropoutMs.toFixed(0)} ms of sound missing (for ten minutes ${reference})`;
  },
};
