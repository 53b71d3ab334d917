import { correlationOf } from '../../audio/correlation';
import { whiteningFilter } from '../../audio/whitening-filter';
import type { DspBuffer, DspModule } from '../../engine/dsp';
import { clickCoreWidth, clickMargin } from '../clicks';
import type { DetectedRange } from '../detections';
import { fillGap, repairChannelClick } from './fill-gap';

export interface DeclickJob {
  readonly channelCount: number;
  readonly clicks: readonly DetectedRange[];
  /** The margin on each side that the clicks were detected with, relative to their length. */
  readonly oversample: number;
}

type Samples = Float32Array<ArrayBuffer>;
type Channel = Pick<DspBuffer<Samples>, 'ptr' | 'n' | 'view'>;

/** The minimum second difference of a click, as a multiple of the RMS around it. Heuristic. */
const minSharpness = 5;

/**
 * The minimum linear prediction error of a click, as a multiple of the RMS around it. The predictor has `taps`
 * coefficients, and is trained with `trainingFrames` samples around the click. Heuristic.
 */
const unpredictable = { minError: 8, taps: 8, trainingFrames: 1024 };

/**
 * The minimum correlation between the repairs of one click in two channels. It can be negative: dust that lifts the
 * needle of a stereo record moves the channels in opposite directions.
 */
const minCorrelation = 0.9;

/** Repairs clicks in place. The buffer has all channels in sequence. */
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
 * Repairs one click. If that would change the sound around it, it may be a drum stroke, and stays. A click is always
 * removed from all channels that have it, since one that is left on a single side is more disturbing than in the
 * centre.
 */
function repairClick(
  dsp: DspModule,
  channels: readonly Channel[],
  { start, end, level, channels: listed }: DetectedRange,
  oversample: number,
): void {
  if (!listed.every((c) => isProminent(channels[c].view(), start, end))) return;
  const count = end - start;
  const before = channels.map(({ view }) => view().slice(start, end));
  const changeIn = (c: number) => {
    const after = channels[c].view().slice(start, end);
    return after.map((sample, i) => sample - before[c][i]);
  };
  const margin = clickMargin(count, clickCoreWidth(count, oversample));
  const repair = (c: number) => repairChannelClick(dsp, channels[c], [start, count], { margin, level });
  const rebuild = (c: number) => fillGap(dsp, channels[c], [start, count]);

  const confirmed = listed.filter(repair);
  const changes = confirmed.map(changeIn);
  const isSameClick = (c: number) =>
    listed.includes(c) ||
    changes.some((change) => Math.abs(correlationOf(change, changeIn(c))) > minCorrelation);
  const repaired = [...channels.keys()].filter(
    (c) => confirmed.includes(c) || (confirmed.length > 0 && rebuild(c) && isSameClick(c)),
  );
  const isRemoved = listed.every((c) => repaired.includes(c));
  for (const [c, { view }] of channels.entries()) {
    if (!isRemoved || !repaired.includes(c)) view().set(before[c], start);
  }
}

/**
 * Whether a click is much sharper than the sound around it, which excludes cymbals, snares and distorted strings. A
 * steady high tone, such as the line whistle of a television, hides clicks from the second difference, but not from
 * linear prediction.
 */
function isProminent(samples: Float32Array, start: number, end: number): boolean {
  if (prominenceOf(samples, start, end, [-2, 1]) > minSharpness) return true;
  const { minError, taps, trainingFrames } = unpredictable;
  const surroundings = [
    samples.subarray(Math.max(0, start - trainingFrames / 2), start),
    samples.subarray(end, end + trainingFrames / 2),
  ];
  const autocorrelation = Array.from({ length: taps + 1 }, (_, lag) =>
    surroundings.reduce((sum, part) => sum + autocorrelationAt(part, lag), 0),
  );
  return prominenceOf(samples, start, end, whiteningFilter(autocorrelation)) > minError;
}

/** The ratio of the peak of a click to the RMS of the sound around it, after a whitening filter. */
function prominenceOf(
  samples: Float32Array,
  start: number,
  end: number,
  whitener: readonly number[],
): number {
  const taps = whitener.length;
  const first = Math.max(taps, start - 256);
  const last = Math.min(samples.length, end + taps + 256);
  let peak = 0;
  let powerAround = 0;
  for (let i = first; i < last; i++) {
    let residual = samples[i];
    for (let tap = 0; tap < taps; tap++) residual += whitener[tap] * samples[i - 1 - tap];
    if (i >= start && i < end + taps) peak = Math.max(peak, Math.abs(residual));
    else powerAround += residual ** 2;
  }
  return peak / Math.sqrt(powerAround / (last - first - (end + taps - start)));
}

function autocorrelationAt(samples: Float32Array, lag: number): number {
  let sum = 0;
  for (let i = lag; i < samples.length; i++) sum += samples[i] * samples[i - lag];
  return sum;
}
