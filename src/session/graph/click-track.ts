import type { SampleChannel } from '../../audio/samples';
import { WeakMemo } from '../../core/weak-memo';
import type { MixTrack } from '../../engine/mix/graph';
import { sourceKey } from '../../engine/mix/sources';
import type { SessionState } from '../records';

const maxBars = 20_000;

const clickTracks = new WeakMemo<readonly SampleChannel[], MixTrack>();

/**
 * The metronome, which soloed tracks don't mute. The start of each bar is rounded on its own: most tempos have no whole
 * number of frames per bar, and the rounding errors would add up.
 */
export function clickTrack(
  bar: readonly SampleChannel[],
  { sampleRate, tempo, beatsPerBar }: SessionState,
  end: number,
): MixTrack {
  const { length } = bar[0];
  const interval = (60 / tempo) * beatsPerBar * sampleRate;
  const bars = Math.min(maxBars, Math.ceil(end / interval));
  return clickTracks.get(bar, [bars, interval], () => ({
    id: '__metronome',
    gain: 1,
    pan: 0,
    mute: false,
    solo: false,
    soloSafe: true,
    fx: [],
    clips: Array.from({ length: bars }, (_, n) => ({
      id: `click${n}`,
      source: sourceKey(bar),
      channels: bar.length,
      start: Math.round(n * interval),
      offset: 0,
      length,
      gain: 1,
      fadeIn: 0,
      fadeOut: 0,
    })),
  }));
}
