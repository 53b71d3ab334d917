import { runInBrowser } from './browser';
import type { DiagnosticsSpeed } from './pages/diagnose';
import type { BenchEntry } from './run';

export const diagnoseAnHour: BenchEntry = {
  name: 'Find and repair what is wrong with an hour of stereo',
  goal: 'each scan within 20 s, and 10,000 clicks repaired in less time than that',
  async run() {
    const { scans, clicks, repair } = await runInBrowser<DiagnosticsSpeed>('diagnose');
    const times = Object.entries(scans).map(([name, seconds]) => `${name} ${seconds.toFixed(1)} s`);
    return `${times.join(', ')}; ${clicks} clicks repaired in ${repair.toFixed(1)} s`;
  },
};
