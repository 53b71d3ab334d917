import { valueAt } from './tempo';

/** How far the tempo may wander from its usual one, as ratios of the beat's length. */
const range = { shortest: 0.85, longest: 1.18 };
/** In syncopated music, beats that are so much longer seem likely, too. */
const otherLengths = [3 / 4, 4 / 3, 4 / 5, 5 / 4];
/** Others win only if onsets prefer them by so much. */
const clearly = 1.2;
/** What a change of the tempo from one beat to the next costs, against the strength of onsets. */
const steadiness = 5000;
/** By how many frames a beat's length may differ from the one before it. */
const largestChange = 6;
/** How far the tempo of a click may be from that of beats which slipped somewhere, as a share of it. */
const slip = 0.02;
/** Music is taken for made to a click if that meets so much of what beats of any length would. */
const clickShare = 0.75;

/**
 * Finds the beats of music whose tempo is about known: of those that it may be taken for, the one that onsets prefer.
 * They lie between frames where the music was made to a click.
 */
export function findBeats(envelope: Float32Array, period: number): number[] {
  const onsets = smoothOnsets(envelope, period / 32);
  const mean = onsets.reduce((sum, onset) => sum + onset, 0) / Math.max(1, onsets.length);
  // More beats stand out from chance by less each.
  const standOut = (beats: readonly number[]) =>
    beats.reduce((sum, frame) => sum + onsets[Math.round(frame)] - mean, 0) / Math.sqrt(beats.length);
  let best = trackBeats(envelope, period);
  let most = clearly * standOut(best);
  for (const ratio of otherLengths) {
    const beats = trackBeats(envelope, ratio * period);
    const score = standOut(beats);
    if (score <= most) continue;
    best = beats;
    most = score;
  }
  const even = evenBeats(onsets, usualLength(best) || period);
  return standOut(even) > clickShare * standOut(best) ? even : best;
}

/**
 * The beats of the click that meets the most onsets. Beats that may wander slip by half a beat wherever the off-beats are
 * louder for a while; these never do.
 */
function evenBeats(onsets: Float32Array, about: number): number[] {
  const reach = slip * about;
  // From each period to the next, the last beat moves by a quarter of one.
  const step = Math.min(about ** 2 / onsets.length / 4, reach);
  const rough = findClick(onsets, valuesAround(about, reach, step), valuesAround(about / 2, about / 2, 1));
  const { first, period } = findClick(
    onsets,
    valuesAround(rough.period, step, step / 8),
    valuesAround(rough.first, 1, 1 / 4),
  );
  return Array.from(
    { length: Math.ceil((onsets.length - 1 - first) / period) },
    (_, i) => first + i * period,
  );
}

function findClick(onsets: Float32Array, periods: readonly number[], firsts: readonly number[]) {
  let best = { period: periods[0], first: firsts[0], met: Number.NEGATIVE_INFINITY };
  for (const period of periods) {
    for (const first of firsts) {
      let met = 0;
      for (let at = first; at < onsets.length - 1; at += period) met += valueAt(onsets, at);
      if (met > best.met) best = { period, first, met };
    }
  }
  return best;
}

function valuesAround(middle: number, reach: number, step: number): number[] {
  const steps = Math.floor(reach / step);
  return Array.from({ length: 2 * steps + 1 }, (_, i) => Math.max(0, middle + (i - steps) * step));
}

/**
 * Finds the beats of one tempo: frames with strong onsets, while each beat lasts nearly as long as the one before it, so that the
 * tempo may drift. A dynamic programme like that of Ellis (2007), but over the frame of a beat and its length.
 */
function trackBeats(envelope: Float32Array, period: number): number[] {
  const shortest = Math.max(1, Math.round(period * range.shortest));
  const count = Math.max(1, Math.round(period * range.longest) - shortest + 1);
  const onsets = smoothOnsets(envelope, period / 32);
  const changeCosts = Float64Array.from({ length: count * count }, (_, i) => {
    const ratio = (shortest + Math.floor(i / count)) / (shortest + (i % count));
    return steadiness * Math.log(ratio) ** 2;
  });
  // Of the best beats up to each frame, by the length of the last one.
  const scores = new Float32Array(envelope.length * count);
  const lengthsBefore = new Uint16Array(envelope.length * count);
  for (let frame = 0; frame < envelope.length; frame++) {
    for (let length = 0; length < count; length++) {
      const cell = frame * count + length;
      const before = (frame - shortest - length) * count;
      const from = before < 0 ? length : bestLengthBefore(scores, before, changeCosts, length, count);
      const gained = before < 0 ? 0 : scores[before + from] - changeCosts[length * count + from];
      scores[cell] = gained + onsets[frame];
      lengthsBefore[cell] = from;
    }
  }
  let cell = Math.max(0, envelope.length - shortest - count) * count;
  for (let i = cell; i < scores.length; i++) if (scores[i] > scores[cell]) cell = i;
  const beats: number[] = [];
  for (let frame = Math.floor(cell / count), length = cell % count; frame >= 0; ) {
    beats.push(frame);
    const before = frame - shortest - length;
    length = lengthsBefore[frame * count + length];
    frame = before;
  }
  return beats.reverse();
}

/**
 * How long the beats are: the slope of the straight line through them. Each lies between two frames, and the first and
 * the last may be off, so that their distance alone would tell the tempo of a short song a tenth too high or too low.
 */
export function usualLength(beats: readonly number[]): number {
  const lengths = beats.slice(1).map((beat, i) => beat - beats[i]);
  const middle = lengths.toSorted((a, b) => a - b)[lengths.length >> 1];
  let number = 0;
  const numbers = [0, ...lengths.map((length) => (number += Math.round(length / middle)))];
  const mean = numbers.reduce((sum, at) => sum + at, 0) / numbers.length;
  const spread = numbers.reduce((sum, at) => sum + (at - mean) ** 2, 0);
  return spread > 0 ? beats.reduce((sum, beat, i) => sum + (numbers[i] - mean) * beat, 0) / spread : 0;
}

function bestLengthBefore(
  scores: Float32Array,
  start: number,
  changeCosts: Float64Array,
  length: number,
  count: number,
): number {
  const row = length * count;
  const end = Math.min(count, length + largestChange + 1);
  let best = Math.max(0, length - largestChange);
  let bestScore = scores[start + best] - changeCosts[row + best];
  for (let other = best + 1; other < end; other++) {
    const score = scores[start + other] - changeCosts[row + other];
    if (score <= bestScore) continue;
    bestScore = score;
    best = other;
  }
  return best;
}

/** Lets onsets count for beats that lie a little beside them, too. */
function smoothOnsets(envelope: Float32Array, spread: number): Float32Array {
  const reach = Math.ceil(3 * spread);
  const smooth = new Float32Array(envelope.length);
  for (let offset = -reach; offset <= reach; offset++) {
    const weight = Math.exp(-0.5 * (offset / spread) ** 2);
    const end = Math.min(envelope.length, envelope.length - offset);
    for (let i = Math.max(0, -offset); i < end; i++) smooth[i] += weight * envelope[i + offset];
  }
  return smooth;
}
