/** How far the tempo may wander from its usual one, as ratios of the beat's length. */
const range = { shortest: 0.75, longest: 1.35 };
/** What a change of the tempo from one beat to the next costs, against the strength of onsets. */
const steadiness = 2000;
/** By how many frames a beat's length may differ from the one before it. */
const largestChange = 6;

/**
 * Finds the beats: frames with strong onsets, while each beat lasts nearly as long as the one before it, so that the
 * tempo may drift. A dynamic programme like that of Ellis (2007), but over the frame of a beat and its length.
 */
export function trackBeats(envelope: Float32Array, period: number): number[] {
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
