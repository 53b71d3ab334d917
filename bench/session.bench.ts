import { runInBrowser } from './browser';
import type { SessionTimes } from './pages/session';
import type { BenchEntry } from './run';

export const largeSession: BenchEntry = {
  name: 'Scroll, zoom, drag and edit a session of 64 tracks with 5,000 clips',
  goal: 'under 8 ms of script each; a pure edit under 1 ms',
  async run() {
    const times = await runInBrowser<SessionTimes>('session');
    return Object.entries(times)
      .map(([step, ms]) => `${step} ${ms.toFixed(1)} ms`)
      .join(', ');
  },
};
