import { runInBrowser } from './browser';
import type { DialogSpeed } from './pages/dialogs';
import type { BenchEntry } from './run';

export const effectDialogs: BenchEntry = {
  name: 'Open the dialog of every effect, and turn a control while it is heard',
  goal: 'every dialog within 100 ms, and a turn in the sound within 50 ms',
  async run() {
    const { usual, slowest, slowestName, heard } = await runInBrowser<DialogSpeed>('dialogs');
    const opening = `${usual.toFixed(0)} ms, at most ${slowest.toFixed(0)} ms for ${slowestName}`;
    return `${opening}; a turn is in the sound after ${heard.toFixed(0)} ms`;
  },
};
