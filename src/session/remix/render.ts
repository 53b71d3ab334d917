import { correlationOf } from '../../audio/correlation';
import { SampleChannel } from '../../audio/samples';
import type { RemixSegments } from './plan';

/**
 * Joins passages of a source with equal-power crossfades of `crossfade` frames around each join. Only what the joins
 * blend is computed; everything else is the source's own audio, shared.
 */
export function renderRemix(
  channels: readonly SampleChannel[],
  segments: RemixSegments,
  crossfade: number,
): SampleChannel[] {
  const length = channels[0]?.length ?? 0;
  const reaches = segments.slice(1).map(([from, to], k) => {
    const [before, end] = segments[k];
    const room = Math.min(from, length - end, Math.floor((end - before) / 2), Math.floor((to - from) / 2));
    return Math.max(0, Math.min(Math.floor(crossfade / 2), room));
  });
  return channels.map((channel) => {
    const parts = segments.flatMap(([from, to], k) => {
      const lead = reaches[k - 1] ?? 0;
      const tail = reaches[k] ?? 0;
      const passage = cutPassage(channel, from + lead, to - tail);
      return tail > 0 ? [passage, blend(channel, to, segments[k + 1][0], tail)] : [passage];
    });
    return SampleChannel.empty().concat(...parts);
  });
}

/** As long as asked for, with silence where the channel has ended. */
function cutPassage(channel: SampleChannel, from: number, to: number): SampleChannel {
  const passage = channel.slice(from, to);
  return passage.concat(SampleChannel.silence(Math.max(0, to - from) - passage.length));
}

/**
 * From `reach` frames before `out` to as many behind `into`, one fading into the other. Sounds that are alike add up to
 * more than others, so the gains that keep the power equal depend on how alike they are.
 */
function blend(channel: SampleChannel, out: number, into: number, reach: number): SampleChannel {
  const leaving = channel.toArray(out - reach, out + reach);
  const entering = channel.toArray(into - reach, into + reach);
  const likeness = Math.max(0, correlationOf(leaving, entering));
  const blended = leaving.map((sample, i) => {
    const angle = (Math.PI / 2) * ((i + 0.5) / (2 * reach));
    const power = 1 + likeness * Math.sin(2 * angle);
    return (sample * Math.cos(angle) + entering[i] * Math.sin(angle)) / Math.sqrt(power);
  });
  return SampleChannel.fromSamples(blended);
}
