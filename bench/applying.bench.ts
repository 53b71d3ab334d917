import { runInBrowser } from './browser';
import type { ApplySpeed } from './pages/apply';
import type { BenchEntry } from './run';

export const applyToAnHour: BenchEntry = {
  name: 'Apply effects to an hour of stereo',
  goal: 'Normalize and Delete Silence in the time of copying it twice, and cancelled within a second',
  async run() {
    const { effects, cancelling, copying } = await runInBrowser<ApplySpeed>('apply');
    const times = Object.entries(effects).map(([name, seconds]) => `${name} ${seconds.toFixed(2)} s`);
    const reference = `copying it once takes ${copying.toFixed(2)} s`;
    return `${times.join(', ')}, cancelled after ${(1000 * cancelling).toFixed(0)} ms (${reference})`;
  },
};
