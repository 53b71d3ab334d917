import { expect, test } from 'vitest';
import { PeakBudget } from '../audio/peaks';
import { SampleChannel } from '../audio/samples';
import { OverviewPeaks } from './overview-peaks';

const columns = 40;
const noise = (length: number) =>
  SampleChannel.fromSamples(Float32Array.from({ length }, (_, i) => ((i * 48271) % 65537) / 65537 - 0.5));

function read(peaks: OverviewPeaks, channel: SampleChannel, milliseconds = 1000): Float32Array {
  return peaks.read(channel, channel.length / columns, columns, new PeakBudget(milliseconds));
}

test('cached peaks are updated after every change of the channel', () => {
  const peaks = new OverviewPeaks();
  const take = noise(700_000);
  const click = SampleChannel.fromSamples(new Float32Array(10).fill(1));
  const changes = {
    'cut short by the budget': take,
    whole: take,
    grown: take.concat(noise(9000)),
    'grown again': take.concat(noise(18_000)),
    'changed in the middle': take.splice(300_000, 300_010, click),
    'changed elsewhere': take.splice(100_000, 100_010, click),
    'twice as long': take.concat(take, click),
    shorter: take.slice(0, 400_000),
  };
  for (const [name, channel] of Object.entries(changes)) {
    const pairs = read(peaks, channel, name.startsWith('cut') ? -1 : 1000);
    if (!name.startsWith('cut')) expect(pairs, name).toEqual(read(new OverviewPeaks(), channel));
  }
});

test.each([30_000, 3_000_000])('a click in %i frames is in the right column', (length) => {
  const at = Math.round(length * 0.612);
  const channel = SampleChannel.silence(length).write(at, new Float32Array([0.5]));
  const pairs = read(new OverviewPeaks(), channel);
  expect([...pairs].flatMap((value, i) => (value > 0 ? [[(i - 1) / 2, value]] : []))).toEqual([[24, 0.5]]);
});
