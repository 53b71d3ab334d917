import { type MeasuredAudio, type MeasuringOptions, measureParts } from '../../engine/analysis/measure-parts';
import type { ChannelStats, MeasurementResults } from '../../engine/analysis/messages';

/** The statistics of each channel, and the loudness of all channels together. */
export type AmplitudeStats = Pick<MeasurementResults['stats'], 'channels' | 'loudness'>;

/** Measures the levels and the loudness of a range in the threads of the analysis pool. */
export async function scanAmplitudeStats(
  channels: MeasuredAudio['channels'],
  sampleRate: number,
  start: number,
  end: number,
  options: Pick<MeasuringOptions, 'onProgress' | 'signal' | 'windowMs'> = {},
): Promise<AmplitudeStats> {
  const { parts, loudness } = await measureParts(
    'stats',
    { channels, sampleRate },
    { start, end, ...options },
  );
  return {
    channels: channels.map((_, c) => parts.map((part) => part.channels[c]).reduce(joinStats)),
    loudness,
  };
}

function joinStats(one: ChannelStats, other: ChannelStats): ChannelStats {
  return {
    min: Math.min(one.min, other.min),
    max: Math.max(one.max, other.max),
    sum: one.sum + other.sum,
    sq: one.sq + other.sq,
    clipped: one.clipped + other.clipped,
    bad: one.bad + other.bad,
    bits: Math.max(one.bits, other.bits),
    rmsMin: Math.min(one.rmsMin, other.rmsMin),
    rmsMax: Math.max(one.rmsMax, other.rmsMax),
    rmsSum: one.rmsSum + other.rmsSum,
    rmsCount: one.rmsCount + other.rmsCount,
    frames: one.frames + other.frames,
    hist: one.hist.map((count, bin) => count + other.hist[bin]),
  };
}
