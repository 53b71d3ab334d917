import { runInBrowser } from './browser';
import type { MeasuringTimes } from './pages/measure';
import type { BenchEntry } from './run';

export const statistics: BenchEntry = {
  name: 'Amplitude statistics of an hour of stereo',
  goal: 'under 4 s, and the page answers all the time',
  async run() {
    const { scan, maxBlockedMs, reference } = await runInBrowser<MeasuringTimes>('measure');
    return (
      `${(scan / 1000).toFixed(1)} s, page held for ${maxBlockedMs.toFixed(0)} ms at most ` +
      `(the loudness alone, in one thread: ${(reference / 1000).toFixed(1)} s)`
    );
  },
};
