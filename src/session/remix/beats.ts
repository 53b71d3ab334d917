import { interpolate } from './tempo';

/** The range of the beat period, relative to the estimated one. */
const periodRange = { min: 0.85, max: 1.18 };
/** Other beat periods that syncopated music can suggest, relative to the estimated one. */
const alternativeRatios = [3 / 4, 4 / 3, 4 / 5, 5 / 4];
/** The score that an alternative needs, relative to the estimated period. */
const minAdvantage = 1.2;
/** The penalty for a change of the tempo from one beat to the next, relative to the strength of onsets. Heuristic. */
const tightness = 5000;
/** The largest change of the period from one beat to the next, in frames. */
const maxPeriodChange = 6;
/**
 * The search range of the constant tempo, relative to the average period of the tracked beats, which may have slipped.
 */
const clickTolerance = 0.02;
/**
 * The score that beats of constant tempo need, relative to tracked ones, for music to count as recorded to a click
 * track.
 */
const minClickScore = 0.75;

/**
 * Beat tracking for music with an estimated tempo. Also tries tempos that syncopated music can be mistaken for, and
 * prefers a constant tempo if the music was recorded to a click track. Positions in frames, and fractional for a
 * constant tempo.
 */
export function findBeats(envelope: Float32Array, period: number): number[] {
  const onsets = smoothOnsets(envelope, period / 32);
  const mean = onsets.reduce((sum, onset) => sum + onset, 0) / Math.max(1, onsets.length);
  // The z-score of the onsets at the beats, up to a constant factor: more beats need a smaller excess over the mean.
  const scoreBeats = (beats: readonly number[]) =>
    beats.reduce((sum, frame) => sum + onsets[Math.round(frame)] - mean, 0) / Math.sqrt(beats.length);
  let best = trackBeats(envelope, period);
  let bestScore = minAdvantage * scoreBeats(best);
  for (const ratio of alternativeRatios) {
    const beats = trackBeats(envelope, ratio * period);
    const score = scoreBeats(beats);
    if (score <= bestScore) continue;
    best = beats;
    bestScore = score;
  }
  const constant = constantTempoBeats(onsets, beatPeriod(best) || period);
  return scoreBeats(constant) > minClickScore * scoreBeats(best) ? constant : best;
}

/**
 * Finds the beats of constant tempo that match the onsets best. Tracked beats can slip by half a beat where the
 * off-beats are louder for a while, and these can't.
 */
function constantTempoBeats(onsets: Float32Array, estimate: number): number[] {
  const maxDeviation = clickTolerance * estimate;
  // One step of the period moves the last beat by a quarter of a beat.
  const step = Math.min(estimate ** 2 / onsets.length / 4, maxDeviation);
  const rough = fitConstantTempo(
    onsets,
    searchGrid(estimate, maxDeviation, step),
    searchGrid(estimate / 2, estimate / 2, 1),
  );
  const { first, period } = fitConstantTempo(
    onsets,
    searchGrid(rough.period, step, step / 8),
    searchGrid(rough.first, 1, 1 / 4),
  );
  return Array.from(
    { length: Math.ceil((onsets.length - 1 - first) / period) },
    (_, i) => first + i * period,
  );
}

function fitConstantTempo(onsets: Float32Array, periods: readonly number[], firsts: readonly number[]) {
  let best = { period: periods[0], first: firsts[0], score: Number.NEGATIVE_INFINITY };
  for (const period of periods) {
    for (const first of firsts) {
      let score = 0;
      for (let at = first; at < onsets.length - 1; at += period) score += interpolate(onsets, at);
      if (score > best.score) best = { period, first, score };
    }
  }
  return best;
}

function searchGrid(middle: number, radius: number, step: number): number[] {
  const steps = Math.floor(radius / step);
  return Array.from({ length: 2 * steps + 1 }, (_, i) => Math.max(0, middle + (i - steps) * step));
}

/**
 * Tracks beats with a slowly varying tempo: frames with strong onsets, at nearly equal distances. Dynamic programming
 * as by Ellis (2007), but over the position of a beat and its period.
 */
function trackBeats(envelope: Float32Array, period: number): number[] {
  const minPeriod = Math.max(1, Math.round(period * periodRange.min));
  const count = Math.max(1, Math.round(period * periodRange.max) - minPeriod + 1);
  const onsets = smoothOnsets(envelope, period / 32);
  const changeCosts = Float64Array.from({ length: count * count }, (_, i) => {
    const ratio = (minPeriod + Math.floor(i / count)) / (minPeriod + (i % count));
    return tightness * Math.log(ratio) ** 2;
  });
  // The best score of beats up to each frame, by the period of the last beat.
  const scores = new Float32Array(envelope.length * count);
  const previousPeriods = new Uint16Array(envelope.length * count);
  for (let frame = 0; frame < envelope.length; frame++) {
    for (let periodIndex = 0; periodIndex < count; periodIndex++) {
      const cell = frame * count + periodIndex;
      const before = (frame - minPeriod - periodIndex) * count;
      const from =
        before < 0 ? periodIndex : bestPreviousPeriod(scores, before, changeCosts, periodIndex, count);
      const gained = before < 0 ? 0 : scores[before + from] - changeCosts[periodIndex * count + from];
      scores[cell] = gained + onsets[frame];
      previousPeriods[cell] = from;
    }
  }
  let cell = Math.max(0, envelope.length - minPeriod - count) * count;
  for (let i = cell; i < scores.length; i++) if (scores[i] > scores[cell]) cell = i;
  const beats: number[] = [];
  for (let frame = Math.floor(cell / count), periodIndex = cell % count; frame >= 0; ) {
    beats.push(frame);
    const before = frame - minPeriod - periodIndex;
    periodIndex = previousPeriods[frame * count + periodIndex];
    frame = before;
  }
  return beats.reverse();
}

/**
 * The average beat period, by linear regression. Each beat is rounded to a frame, and the first and the last one may be
 * off: in a short song, their distance alone would give a wrong tempo.
 */
export function beatPeriod(beats: readonly number[]): number {
  const lengths = beats.slice(1).map((beat, i) => beat - beats[i]);
  const middle = lengths.toSorted((a, b) => a - b)[lengths.length >> 1];
  let number = 0;
  const numbers = [0, ...lengths.map((length) => (number += Math.round(length / middle)))];
  const mean = numbers.reduce((sum, at) => sum + at, 0) / numbers.length;
  const spread = numbers.reduce((sum, at) => sum + (at - mean) ** 2, 0);
  return spread > 0 ? beats.reduce((sum, beat, i) => sum + (numbers[i] - mean) * beat, 0) / spread : 0;
}

function bestPreviousPeriod(
  scores: Float32Array,
  start: number,
  changeCosts: Float64Array,
  periodIndex: number,
  count: number,
): number {
  const row = periodIndex * count;
  const end = Math.min(count, periodIndex + maxPeriodChange + 1);
  let best = Math.max(0, periodIndex - maxPeriodChange);
  let bestScore = scores[start + best] - changeCosts[row + best];
  for (let other = best + 1; other < end; other++) {
    const score = scores[start + other] - changeCosts[row + other];
    if (score <= bestScore) continue;
    bestScore = score;
    best = other;
  }
  return best;
}

/** Smooths onsets with a Gaussian, so that they match beats slightly beside them. */
function smoothOnsets(envelope: Float32Array, spread: number): Float32Array {
  const radius = Math.ceil(3 * spread);
  const smooth = new Float32Array(envelope.length);
  for (let offset = -radius; offset <= radius; offset++) {
    const weight = Math.exp(-0.5 * (offset / spread) ** 2);
    const end = Math.min(envelope.length, envelope.length - offset);
    for (let i = Math.max(0, -offset); i < end; i++) smooth[i] += weight * envelope[i + offset];
  }
  return smooth;
}
