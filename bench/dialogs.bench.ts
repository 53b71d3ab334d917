import { runInBrowser } from './browser';
import type { DialogSpeed } from './pages/dialogs';
import type { BenchEntry } from './run';

export const effectDialogs: BenchEntry = {
  name: 'Open the dialog of every effect, and turn a control while it is heard',
  goal: 'every dialog within 100 ms, and a turn in the sound within 50 ms',
  async run() {
    const { median, slowest, slowestName, latency } = await runInBrowser<DialogSpeed>('dialogs');
    const opening = `${median.toFixed(0)} ms, at most ${slowest.toFixed(0)} ms for ${slowestName}`;
    return `${opening}; a turn is in the sound after ${latency.toFixed(0)} ms`;
  },
};
