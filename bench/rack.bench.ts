import { runInBrowser } from './browser';
import type { RackSpeed } from './pages/rack';
import type { BenchEntry } from './run';

export const playRack: BenchEntry = {
  name: 'Play a file through sixteen effects in its rack for 10 s',
  goal: 'no sound missing',
  async run() {
    const { plain, drawing, changing, change, rendering } = await runInBrowser<RackSpeed>('rack');
    const lost = `${drawing.toFixed(0)} ms of sound missing while the page draws (${plain.toFixed(0)} ms without effects), ${changing.toFixed(0)} ms while slots change`;
    return `${lost}; a change takes the page ${change.toFixed(2)} ms, and applying is ${rendering.toFixed(0)} times faster than playing`;
  },
};
