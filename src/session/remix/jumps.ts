import { type MusicAnalysis, timbreSize } from './analysis';
import { pitchClasses } from './frame-features';

export interface JumpOptions {
  /** The weight of harmony against timbre, 0 to 1. */
  balance?: number;
  /** The first beat that jumps can leave or enter. */
  first?: number;
  /** In beats. 0: unlimited. */
  maxJump?: number;
  beatsPerBar?: number;
  /** The number of candidates for each beat. */
  perBeat?: number;
  /** The cost of a jump to another position in the bar. */
  barPenalty?: number;
}

const sampledPairs = 20_000;
/** In beats. Shorter jumps sound like stuttering. */
const minJump = 2;

/** The features of all beats, padded to multiples of four for unrolled loops. */
interface FeatureRows {
  readonly values: Float64Array;
  readonly stride: number;
}

/**
 * Distances between the features of beats. They are normalized by the median of the piece, so that their scale doesn't
 * depend on the balance.
 */
class BeatDistances {
  readonly #count: number;
  readonly #timbre: FeatureRows;
  readonly #chroma: FeatureRows;
  readonly #timbreWeight: number;
  readonly #chromaWeight: number;

  constructor({ beats, timbre, chroma }: MusicAnalysis, balance = 0.5) {
    this.#count = beats.length;
    this.#timbre = padRows(timbre, timbreSize);
    this.#chroma = padRows(chroma, pitchClasses);
    const harmony = Math.min(1, Math.max(0, balance));
    this.#timbreWeight = (1 - harmony) / this.#medianDistance((i, j) => distanceBetween(this.#timbre, i, j));
    this.#chromaWeight = harmony / this.#medianDistance((i, j) => 1 - dotProduct(this.#chroma, i, j));
  }

  /** Writes the distance of each beat from the one `skipped` beats later. */
  measure(skipped: number, target: Float64Array): void {
    for (let beat = 0; beat + skipped < this.#count; beat++) {
      const timbre = distanceBetween(this.#timbre, beat, beat + skipped);
      const chroma = 1 - dotProduct(this.#chroma, beat, beat + skipped);
      target[beat] = this.#timbreWeight * timbre + this.#chromaWeight * chroma;
    }
  }

  /** The median distance of pairs sampled from the whole piece. */
  #medianDistance(distance: (i: number, j: number) => number): number {
    const pairs = this.#count ** 2;
    const step = Math.max(1, Math.floor(pairs / sampledPairs));
    const distances: number[] = [];
    for (let pair = 0; pair < pairs; pair += step) {
      const i = Math.floor(pair / this.#count);
      const j = pair % this.#count;
      if (i !== j) distances.push(distance(i, j));
    }
    return Float64Array.from(distances).sort()[Math.floor(distances.length / 2)] || 1;
  }
}

function padRows(features: Float32Array, size: number): FeatureRows {
  const stride = 4 * Math.ceil(size / 4);
  const values = new Float64Array((features.length / size) * stride);
  for (let i = 0; i < features.length; i++) values[Math.floor(i / size) * stride + (i % size)] = features[i];
  return { values, stride };
}

function distanceBetween({ values, stride }: FeatureRows, i: number, j: number): number {
  let squares = 0;
  for (let a = i * stride, b = j * stride, end = a + stride; a < end; a += 4, b += 4) {
    const d0 = values[a] - values[b];
    const d1 = values[a + 1] - values[b + 1];
    const d2 = values[a + 2] - values[b + 2];
    const d3 = values[a + 3] - values[b + 3];
    squares += d0 * d0 + d1 * d1 + d2 * d2 + d3 * d3;
  }
  return Math.sqrt(squares);
}

function dotProduct({ values, stride }: FeatureRows, i: number, j: number): number {
  let sum = 0;
  for (let a = i * stride, b = j * stride, end = a + stride; a < end; a += 4, b += 4) {
    sum +=
      values[a] * values[b] +
      values[a + 1] * values[b + 1] +
      values[a + 2] * values[b + 2] +
      values[a + 3] * values[b + 3];
  }
  return sum;
}

/** Finds the best jumps from each beat. */
export function jumpCandidates(
  analysis: MusicAnalysis,
  {
    balance = 0.5,
    first = 0,
    maxJump = 0,
    beatsPerBar = 4,
    perBeat = 16,
    barPenalty = 0.35,
  }: JumpOptions = {},
): JumpCandidates {
  const count = analysis.beats.length;
  const distances = new BeatDistances(analysis, balance);
  const candidates = new JumpCandidates(count, perBeat);
  const maxSkipped = maxJump > 0 ? Math.min(maxJump, count) : count;
  let previousDistances = new Float64Array(count);
  let currentDistances = new Float64Array(count);
  distances.measure(minJump - 1, previousDistances);
  // A jump forward and one back by the same distance compare the same pairs of beats, so each pair is measured once.
  for (let skipped = minJump; skipped <= maxSkipped; skipped++) {
    distances.measure(skipped, currentDistances);
    const penalty = beatsPerBar > 1 && skipped % beatsPerBar !== 0 ? barPenalty : 0;
    for (let beat = Math.max(0, first - 1); beat + 1 + skipped < count; beat++) {
      const before = beat === 0 ? previousDistances[0] : currentDistances[beat - 1];
      const cost = 0.4 * currentDistances[beat + 1] + 0.4 * currentDistances[beat] + 0.2 * before + penalty;
      if (beat >= first) candidates.insert(beat, beat + 1 + skipped, cost);
      candidates.insert(beat + skipped, beat + 1, cost);
    }
    [previousDistances, currentDistances] = [currentDistances, previousDistances];
  }
  return candidates;
}

/**
 * The beats that can follow each beat instead of the next one, sorted by cost and then by position. A jump with a cost
 * of 0 is inaudible.
 */
export class JumpCandidates {
  /** The capacity for each beat. Candidates of beat i start at `i * perBeat`. */
  readonly perBeat: number;
  readonly counts: Uint32Array;
  readonly targets: Int32Array;
  readonly costs: Float64Array;

  constructor(beats: number, perBeat: number) {
    this.perBeat = perBeat;
    this.counts = new Uint32Array(beats);
    this.targets = new Int32Array(beats * perBeat);
    this.costs = new Float64Array(beats * perBeat);
  }

  insert(beat: number, to: number, cost: number): void {
    const { counts, targets, costs, perBeat } = this;
    const start = beat * perBeat;
    const isFull = counts[beat] === perBeat;
    let at = start + counts[beat] - (isFull ? 1 : 0);
    if (isFull && !this.#ranksBefore(at, to, cost)) return;
    for (; at > start && this.#ranksBefore(at - 1, to, cost); at--) {
      targets[at] = targets[at - 1];
      costs[at] = costs[at - 1];
    }
    targets[at] = to;
    costs[at] = cost;
    if (!isFull) counts[beat]++;
  }

  #ranksBefore(at: number, to: number, cost: number): boolean {
    return cost < this.costs[at] || (cost === this.costs[at] && to < this.targets[at]);
  }
}
