import { correlationOf } from '../../audio/correlation';
import { whiteningFilter } from '../../audio/whitening-filter';
import type { DspBuffer, DspModule } from '../../engine/dsp';
import { clickCoreWidth, clickMargin } from '../clicks';
import type { FoundPlace } from '../hits';
import { fillGap, mendClick } from './fill-gap';

export interface DeclickJob {
  readonly channelCount: number;
  readonly clicks: readonly FoundPlace[];
  /** What they were found with. */
  readonly oversample: number;
}

type Samples = Float32Array<ArrayBuffer>;
type Channel = Pick<DspBuffer<Samples>, 'ptr' | 'n' | 'view'>;

/** How many times more sharply a click bends the wave than the sound around it does on average. */
const leastSharpness = 5;

/** The same for how far it is from what the samples before it tell. That takes so many, out of so many around it. */
const leastSurprise = { times: 8, taps: 8, learnedFrom: 1024 };

/**
 * How alike the changes are that one click asks for in two channels. It may be upside down in one of them: where dust
 * lifts the needle of a stereo record, the channels move against each other.
 */
const leastLikeness = 0.9;

/** Repairs clicks in the samples of all channels, which lie one after the other. */
export function repairClicks(
  dsp: DspModule,
  { ptr, n, view }: DspBuffer<Samples>,
  { channelCount, clicks, oversample }: DeclickJob,
): void {
  const length = n / channelCount;
  const channels = Array.from({ length: channelCount }, (_, c): Channel => {
    const first = c * length;
    return { ptr: ptr + 4 * first, n: length, view: () => view().subarray(first, first + length) };
  });
  for (const click of clicks) repairClick(dsp, channels, click, oversample);
}

/**
 * Decides what becomes of a click in each channel. What cannot be mended without changing the sound around it may be a
 * stroke, and stays, unless it is surely a click. One that goes goes from all channels: left in one ear alone, it would
 * be more of a nuisance than in the middle.
 */
function repairClick(
  dsp: DspModule,
  channels: readonly Channel[],
  { start, end, level, channels: listed }: FoundPlace,
  oversample: number,
): void {
  if (!listed.every((c) => standsOut(channels[c].view(), start, end))) return;
  const count = end - start;
  const before = channels.map(({ view }) => view().slice(start, end));
  const changeIn = (c: number) => {
    const after = channels[c].view().slice(start, end);
    return after.map((sample, i) => sample - before[c][i]);
  };
  const margin = clickMargin(count, clickCoreWidth(count, oversample));
  const mend = (c: number) => mendClick(dsp, channels[c], [start, count], { margin, level });
  const rebuild = (c: number) => fillGap(dsp, channels[c], [start, count]);

  const gone = listed.filter(mend);
  const changes = gone.map(changeIn);
  const isSameClick = (c: number) =>
    listed.includes(c) ||
    changes.some((change) => Math.abs(correlationOf(change, changeIn(c))) > leastLikeness);
  const repaired = [...channels.keys()].filter(
    (c) => gone.includes(c) || (gone.length > 0 && rebuild(c) && isSameClick(c)),
  );
  const isGone = listed.every((c) => repaired.includes(c));
  for (const [c, { view }] of channels.entries()) {
    if (!isGone || !repaired.includes(c)) view().set(before[c], start);
  }
}

/**
 * Cymbals, snares and distorted strings bend the wave like a click, but they do it all the time. So does a whistle that
 * hardly anybody hears, as in recordings from a television, but that one can tell in advance.
 */
function standsOut(samples: Float32Array, start: number, end: number): boolean {
  if (excessOf(samples, start, end, [-2, 1]) > leastSharpness) return true;
  const { times, taps, learnedFrom } = leastSurprise;
  const beside = [
    samples.subarray(Math.max(0, start - learnedFrom / 2), start),
    samples.subarray(end, end + learnedFrom / 2),
  ];
  const correlation = Array.from({ length: taps + 1 }, (_, lag) =>
    beside.reduce((sum, part) => sum + correlationAt(part, lag), 0),
  );
  return excessOf(samples, start, end, whiteningFilter(correlation)) > times;
}

/** How many times as high a click stands as the sound around it on average, once both have gone through a whitener. */
function excessOf(samples: Float32Array, start: number, end: number, whitener: readonly number[]): number {
  const taps = whitener.length;
  const first = Math.max(taps, start - 256);
  const last = Math.min(samples.length, end + taps + 256);
  let most = 0;
  let powerAround = 0;
  for (let i = first; i < last; i++) {
    let left = samples[i];
    for (let tap = 0; tap < taps; tap++) left += whitener[tap] * samples[i - 1 - tap];
    if (i >= start && i < end + taps) most = Math.max(most, Math.abs(left));
    else powerAround += left ** 2;
  }
  return most / Math.sqrt(powerAround / (last - first - (end + taps - start)));
}

function correlationAt(samples: Float32Array, lag: number): number {
  let sum = 0;
  for (let i = lag; i < samples.length; i++) sum += samples[i] * samples[i - lag];
  return sum;
}
