import { runInBrowser } from './browser';
import type { BenchEntry } from './run';

export const pressPlay: BenchEntry = {
  name: 'Press Play on an hour-long file',
  goal: 'heard within 100 ms',
  async run() {
    const { first, later } = await runInBrowser<{ first: number; later: number }>('play');
    return `${first.toFixed(0)} ms the first time, ${later.toFixed(0)} ms later`;
  },
};

export const mixTracks: BenchEntry = {
  name: 'Mix 64 stereo tracks with volume and pan envelopes',
  goal: 'under a tenth of the time that the block sounds: 0.267 ms at 48 kHz, 0.067 ms at 192 kHz',
  async run() {
    const { balance, equalPower } = await runInBrowser<{ balance: number; equalPower: number }>('mix');
    return `${balance.toFixed(3)} ms a block, ${equalPower.toFixed(3)} ms with equal-power panning`;
  },
};

export const renderOffline: BenchEntry = {
  name: 'Render a minute of a stereo file offline, with all that goes to and fro',
  goal: 'at least 500 times faster than it plays',
  async run() {
    return `${(await runInBrowser<number>('render')).toFixed(0)} times faster than it plays`;
  },
};
