import { runInBrowser } from './browser';
import type { ApplySpeed } from './pages/apply';
import type { ApplyTimes } from './pages/apply-native';
import { rate } from './recording';
import type { BenchEntry } from './run';
import { timeCommand } from './time-command';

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

export const applyBesideSox: BenchEntry = {
  name: 'Apply effects to ten minutes of stereo, beside sox',
  goal: 'no slower than sox',
  async run() {
    const times = await runInBrowser<ApplyTimes>('apply-native');
    const references = { equalizer: 'equalizer 1000 1q 3', reverb: 'reverb', normalize: 'norm' };
    return Object.entries(references)
      .map(([name, reference]) => {
        const settings = `-r ${rate} -c 2 -b 24 -e signed SOURCE -b 32 -e float result.wav ${reference}`;
        const time = times[name as keyof ApplyTimes] / 1000;
        return `${name} ${time.toFixed(2)} s (${timeCommand('sox', settings)})`;
      })
      .join(', ');
  },
};
