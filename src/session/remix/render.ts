import { correlationOf } from '../../audio/correlation';
import { SampleChannel } from '../../audio/samples';
import type { RemixSegments } from './plan';

/**
 * Joins segments of a source with equal-power crossfades of `crossfade` frames, centred on each join. Only the
 * crossfades are computed. Everything else shares the samples of the source.
 */
export function renderRemix(
  channels: readonly SampleChannel[],
  segments: RemixSegments,
  crossfade: number,
): SampleChannel[] {
  const length = channels[0]?.length ?? 0;
  const halfWidths = segments.slice(1).map(([from, to], k) => {
    const [before, end] = segments[k];
    const maxHalfWidth = Math.min(
      from,
      length - end,
      Math.floor((end - before) / 2),
      Math.floor((to - from) / 2),
    );
    return Math.max(0, Math.min(Math.floor(crossfade / 2), maxHalfWidth));
  });
  return channels.map((channel) => {
    const parts = segments.flatMap(([from, to], k) => {
      const before = halfWidths[k - 1] ?? 0;
      const after = halfWidths[k] ?? 0;
      const segment = readSegment(channel, from + before, to - after);
      return after > 0 ? [segment, renderCrossfade(channel, to, segments[k + 1][0], after)] : [segment];
    });
    return SampleChannel.empty().concat(...parts);
  });
}

/** Reads a range, padded with silence beyond the end of the channel. */
function readSegment(channel: SampleChannel, from: number, to: number): SampleChannel {
  const segment = channel.slice(from, to);
  return segment.concat(SampleChannel.silence(Math.max(0, to - from) - segment.length));
}

/**
 * Crossfades from `out` to `into`, over `halfWidth` frames on each side. Correlated signals add up to more power than
 * uncorrelated ones, so the gains depend on their correlation.
 */
function renderCrossfade(
  channel: SampleChannel,
  out: number,
  into: number,
  halfWidth: number,
): SampleChannel {
  const leaving = channel.toArray(out - halfWidth, out + halfWidth);
  const entering = channel.toArray(into - halfWidth, into + halfWidth);
  const correlation = Math.max(0, correlationOf(leaving, entering));
  const blended = leaving.map((sample, i) => {
    const angle = (Math.PI / 2) * ((i + 0.5) / (2 * halfWidth));
    const power = 1 + correlation * Math.sin(2 * angle);
    return (sample * Math.cos(angle) + entering[i] * Math.sin(angle)) / Math.sqrt(power);
  });
  return SampleChannel.fromSamples(blended);
}
