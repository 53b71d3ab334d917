import { createDspScan } from '../src/audio/dsp-scan';
import { getBlockPeaks, setColumnScan } from '../src/audio/peaks';
import { SampleChannel } from '../src/audio/samples';
import { makeDsp } from '../tests/built-dsp';
import { runInBrowser } from './browser';
import type { RedrawTimes } from './pages/redraw';
import { type BenchEntry, bestOf } from './run';

export const makePeaks: BenchEntry = {
  name: 'Make the peaks of new audio',
  goal: 'half a gigasample a second or better',
  run() {
    setColumnScan(createDspScan(makeDsp()));
    const samples = new Float32Array(600 * 48000).map((_, i) => Math.sin(i * 0.03));
    const copied = new Float32Array(samples.length);
    const peaks = bestOf(5, () => {
      for (const { block } of SampleChannel.fromSamples(samples).pieces) getBlockPeaks(block);
    });
    const copy = bestOf(5, () => copied.set(samples));
    const speed = (ms: number) => (samples.length / ms / 1e6).toFixed(1);
    return `${speed(peaks)} gigasamples a second (copying them: ${speed(copy)})`;
  },
};

export const redraw: BenchEntry = {
  name: 'Redraw an hour of stereo at any zoom',
  goal: 'under 4 ms of script in a window of 1440 by 900',
  async run() {
    const { redraws, everySample } = await runInBrowser<RedrawTimes>('redraw');
    const slowest = redraws.reduce((a, b) => (a.ms > b.ms ? a : b));
    return (
      `${slowest.ms.toFixed(1)} ms at worst, with ${slowest.seconds} s in view ` +
      `(looking at every sample of one channel: ${everySample.toFixed(0)} ms)`
    );
  },
};
