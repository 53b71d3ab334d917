import type { SampleChannel } from '../../audio/samples';
import { memoize } from '../../core/memoize';

/**
 * The analysed time on the inaudible and on the audible side of an edge, in seconds. The latter contains a period of
 * low voices.
 */
const [hiddenSeconds, audibleSeconds] = [0.002, 0.012];

/** Heuristic. Lower: noise counts as clicks. Higher: soft clicks are audible. */
const minRatio = 2;

/** The results for each source, by frame and side. */
const resultsOf = memoize((_: readonly SampleChannel[]) => new Map<string, boolean>());

/**
 * Whether a source has a click right before or after a frame. Its samples then have steeper steps there than on the
 * other side. Comparing peaks would miss clicks that are lower than the music.
 */
export function hasClick(
  channels: readonly SampleChannel[],
  frame: number,
  side: 'before' | 'after',
  rate: number,
): boolean {
  const results = resultsOf(channels);
  const key = `${frame} ${side}`;
  const cached = results.get(key);
  if (cached !== undefined) return cached;
  const [hidden, audible] = [hiddenSeconds, audibleSeconds].map((seconds) => Math.round(seconds * rate));
  const [before, after] = side === 'before' ? [hidden, audible] : [audible, hidden];
  const steps = { before: 0, after: 0 };
  for (const channel of channels) {
    const start = Math.max(0, frame - before);
    const samples = channel.toArray(start, Math.min(frame + after, channel.length));
    for (let i = 1; i < samples.length; i++) {
      const at = start + i;
      // The step at the edge itself belongs to the click.
      const place = at === frame ? side : at < frame ? 'before' : 'after';
      steps[place] = Math.max(steps[place], Math.abs(samples[i] - samples[i - 1]));
    }
  }
  const found = steps[side] > minRatio * steps[side === 'before' ? 'after' : 'before'];
  results.set(key, found);
  return found;
}
