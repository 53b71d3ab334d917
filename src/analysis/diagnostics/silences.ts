import { SampleChannel } from '../../audio/samples';
import { type AudioState, stateLength } from '../../audio/state';
import { adjustMarkersForDelete } from '../../core/documents/markers';
import { type FrameSpan, gapsBetween } from '../../core/frame-spans';
import { cutSilences } from '../../effects/silence';
import type { DiagnosticProblem } from './problems';

/** Shortens silences to `keep` ms. Also returns the deleted ranges, in ascending order. */
export function deleteSilences(
  state: AudioState,
  problems: readonly DiagnosticProblem[],
  keep: number,
): { state: AudioState; removed: FrameSpan[] } {
  const length = stateLength(state);
  const silences = problems.map(({ start, end }): FrameSpan => [start, end]).sort(([a], [b]) => a - b);
  const keptRanges = cutSilences(silences, length, Math.round((keep * state.sampleRate) / 1000));
  const removed = gapsBetween(keptRanges, [0, length]);
  if (removed.length === 0) return { state, removed };
  const channels = state.channels.map(
    (channel) => new SampleChannel(keptRanges.flatMap(([from, to]) => channel.slice(from, to).pieces)),
  );
  const markers = removed.reduceRight(
    (left, [from, to]) => adjustMarkersForDelete(left, from, to),
    state.markers,
  );
  return { state: { ...state, channels, markers }, removed };
}
