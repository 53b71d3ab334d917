import { runInBrowser } from './browser';
import type { MixSpeed } from './pages/mix';
import type { RenderSpeed } from './pages/render';
import type { Dropouts, TracksSpeed } from './pages/tracks';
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
    const { balance, equalPower, oneEffect, fourEffects } = await runInBrowser<MixSpeed>('mix');
    const mixing = `${balance.toFixed(3)} ms a block, ${equalPower.toFixed(3)} ms with equal-power panning`;
    return `${mixing}, ${oneEffect.toFixed(3)} ms with an equalizer each, ${fourEffects.toFixed(3)} ms with four effects`;
  },
};

export const playTracks: BenchEntry = {
  name: 'Play 64 stereo tracks with 5,120 clips for 20 s',
  goal: 'no more sound missing than of a plain tone that plays meanwhile, over several runs',
  async run() {
    const { alone, moving } = await runInBrowser<TracksSpeed>('tracks');
    const tell = ({ tracks, tone }: Dropouts) =>
      `${tracks.toFixed(0)} ms of sound missing (${tone.toFixed(0)} ms of the tone)`;
    return `${tell(alone)}, ${tell(moving)} while a fader moves`;
  },
};

export const renderOffline: BenchEntry = {
  name: 'Render a minute of a stereo file offline, with all that goes to and fro',
  // A single rendering already uses several threads.
  goal: 'at least 500 times faster than it plays, and eight at once sooner than one after the other',
  async run() {
    const { one, busy, eight, kept } = await runInBrowser<RenderSpeed>('render');
    const speed = `${(60_000 / one).toFixed(0)} times faster than it plays`;
    return `${speed}: ${one.toFixed(0)} ms, ${busy.toFixed(0)} ms beside a busy page, ${eight.toFixed(0)} ms for eight, ${kept.toFixed(0)} ms where the result stays`;
  },
};
