import { SampleChannel } from '../src/waveform/samples';
import { type BenchEntry, bestOf } from './run';

const hour = 3600 * 48000;

export const cutFromAnHour: BenchEntry = {
  name: 'Cut a minute out of an hour of stereo',
  goal: 'under 1 ms, no sample copied',
  run() {
    const samples = new Float32Array(hour);
    const channels = [SampleChannel.fromSamples(samples), SampleChannel.fromSamples(samples)];
    const cut = bestOf(50, () => channels.map((channel) => channel.splice(hour / 2, hour / 2 + 60 * 48000)));
    const copy = bestOf(3, () => samples.slice());
    return `${cut.toFixed(3)} ms (copying one channel takes ${copy.toFixed(0)} ms)`;
  },
};
