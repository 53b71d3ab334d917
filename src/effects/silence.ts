import { gainToDb } from '../core/decibels';
import { type FrameSpan, gapsBetween } from '../core/frame-spans';
import { twoDigits } from '../core/numbers';
import type { EffectMarker } from './range-job';

/** The thresholds and minimum durations of silence and audio. Levels in dB, times in ms. */
export interface SilenceValues {
  readonly silenceThreshold: number;
  readonly silenceMin: number;
  readonly audioThreshold: number;
  readonly audioMin: number;
}

/** The block size of the level measurement: 5 ms, in frames. */
export function silenceBlockSize(rate: number): number {
  return Math.max(1, Math.round(rate / 200));
}

/** Converts the peaks of blocks to dB. Each level is the maximum within two blocks on either side. */
export function blockPeaksDb(peaks: ArrayLike<number>): Float32Array {
  return Float32Array.from({ length: peaks.length }, (_, block) => {
    let peak = 1e-10;
    const last = Math.min(peaks.length - 1, block + 2);
    for (let near = Math.max(0, block - 2); near <= last; near++) peak = Math.max(peak, peaks[near]);
    return gainToDb(peak);
  });
}

/** Finds silences within `frames` frames, given the levels of blocks of `block` frames. */
export function findSilences(
  levels: Float32Array,
  block: number,
  rate: number,
  frames: number,
  { silenceThreshold, silenceMin, audioThreshold, audioMin }: SilenceValues,
): FrameSpan[] {
  const blocksIn = (ms: number) => Math.max(1, Math.round((ms * rate) / 1000 / block));
  const sounds = runsOf(levels.length, (i) => levels[i] >= silenceThreshold).filter(([start, end]) => {
    const loudRuns = runsOf(end - start, (i) => levels[start + i] >= audioThreshold);
    return loudRuns.some(([from, to]) => to - from >= blocksIn(audioMin));
  });
  return gapsBetween(sounds, [0, levels.length])
    .filter(([start, end]) => end - start >= blocksIn(silenceMin))
    .map(([start, end]) => [start * block, Math.min(frames, end * block)]);
}

/** Returns the ranges that remain when silences are shortened to `keep` frames, half of them on each side. */
export function cutSilences(silences: readonly FrameSpan[], frames: number, keep: number): FrameSpan[] {
  const before = Math.floor(keep / 2);
  const cuts = silences.map(([start, end]): FrameSpan => {
    return [start === 0 ? 0 : start + before, end === frames ? frames : end - (keep - before)];
  });
  return gapsBetween(
    cuts.filter(([start, end]) => end > start),
    [0, frames],
  );
}

/** Creates a marker for each range of audio between silences, extended by `padding` frames on each side. */
export function audioRegionMarkers(
  silences: readonly FrameSpan[],
  frames: number,
  padding: number,
): EffectMarker[] {
  const regions: [start: number, end: number][] = [];
  for (const [start, end] of gapsBetween(silences, [0, frames])) {
    const wide: [number, number] = [Math.max(0, start - padding), Math.min(frames, end + padding)];
    const last = regions.at(-1);
    if (last && wide[0] <= last[1]) last[1] = Math.max(last[1], wide[1]);
    else regions.push(wide);
  }
  return regions.map(([start, end], index) => ({
    start,
    duration: end - start,
    name: `Audio ${twoDigits(index + 1)}`,
    type: 'cue',
  }));
}

/** Finds the runs of successive indices below `count` that pass a test. */
function runsOf(count: number, passes: (index: number) => boolean): FrameSpan[] {
  const runs: FrameSpan[] = [];
  for (let start = 0; start < count; start++) {
    if (!passes(start)) continue;
    let end = start + 1;
    while (end < count && passes(end)) end++;
    runs.push([start, end]);
    start = end;
  }
  return runs;
}
