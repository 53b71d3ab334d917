import { type MusicAnalysis, timbreSize } from './analysis';
import { pitchClasses } from './frame-features';

export interface JumpOptions {
  /** 0 compares timbre alone, 1 harmony alone. */
  balance?: number;
  /** Beats before it are neither left nor entered. */
  first?: number;
  /** In beats; 0 for any distance. */
  maxJump?: number;
  beatsPerBar?: number;
  /** How many candidates a beat keeps. */
  perBeat?: number;
  /** What it costs to leave the count of the bar. */
  barPenalty?: number;
}

const sampledPairs = 20_000;
/** Nearer jumps would only stutter. */
const shortestJump = 2;

/** The features of all beats in rows of a length that loops take four at a time. */
interface FeatureRows {
  readonly values: Float64Array;
  readonly stride: number;
}

/** How differently the beats of a piece sound. 1 is usual for the piece, whatever the balance. */
class BeatDistances {
  readonly #count: number;
  readonly #timbre: FeatureRows;
  readonly #chroma: FeatureRows;
  readonly #timbreWeight: number;
  readonly #chromaWeight: number;

  constructor({ beats, timbre, chroma }: MusicAnalysis, balance = 0.5) {
    this.#count = beats.length;
    this.#timbre = layRows(timbre, timbreSize);
    this.#chroma = layRows(chroma, pitchClasses);
    const harmony = Math.min(1, Math.max(0, balance));
    this.#timbreWeight = (1 - harmony) / this.#usualDistance((i, j) => distanceBetween(this.#timbre, i, j));
    this.#chromaWeight = harmony / this.#usualDistance((i, j) => 1 - likenessOf(this.#chroma, i, j));
  }

  /** Writes how far each beat is from the one `skipped` beats later. */
  measure(skipped: number, target: Float64Array): void {
    for (let beat = 0; beat + skipped < this.#count; beat++) {
      const timbre = distanceBetween(this.#timbre, beat, beat + skipped);
      const chroma = 1 - likenessOf(this.#chroma, beat, beat + skipped);
      target[beat] = this.#timbreWeight * timbre + this.#chromaWeight * chroma;
    }
  }

  /** The median over pairs from all of the piece. */
  #usualDistance(distance: (i: number, j: number) => number): number {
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

function layRows(features: Float32Array, size: number): FeatureRows {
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

function likenessOf({ values, stride }: FeatureRows, i: number, j: number): number {
  let likeness = 0;
  for (let a = i * stride, b = j * stride, end = a + stride; a < end; a += 4, b += 4) {
    likeness +=
      values[a] * values[b] +
      values[a + 1] * values[b + 1] +
      values[a + 2] * values[b + 2] +
      values[a + 3] * values[b + 3];
  }
  return likeness;
}

/** For each beat the best ways to go on elsewhere. */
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
  const farthest = maxJump > 0 ? Math.min(maxJump, count) : count;
  let nearer = new Float64Array(count);
  let apart = new Float64Array(count);
  distances.measure(shortestJump - 1, nearer);
  // Skipping so many beats joins the same pairs of beats as repeating them, so each pair is compared once.
  for (let skipped = shortestJump; skipped <= farthest; skipped++) {
    distances.measure(skipped, apart);
    const penalty = beatsPerBar > 1 && skipped % beatsPerBar !== 0 ? barPenalty : 0;
    for (let beat = Math.max(0, first - 1); beat + 1 + skipped < count; beat++) {
      const before = beat === 0 ? nearer[0] : apart[beat - 1];
      const cost = 0.4 * apart[beat + 1] + 0.4 * apart[beat] + 0.2 * before + penalty;
      if (beat >= first) candidates.offer(beat, beat + 1 + skipped, cost);
      candidates.offer(beat + skipped, beat + 1, cost);
    }
    [nearer, apart] = [apart, nearer];
  }
  return candidates;
}

/**
 * For each beat the beats at which the music may go on in place of the next one, cheapest first; of equal ones those
 * that come earlier. A cost of 0 is that of a jump which cannot be told from going on.
 */
export class JumpCandidates {
  /** How many a beat can have. Those of beat i lie from `i * perBeat` on. */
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

  offer(beat: number, to: number, cost: number): void {
    const { counts, targets, costs, perBeat } = this;
    const start = beat * perBeat;
    const isFull = counts[beat] === perBeat;
    let at = start + counts[beat] - (isFull ? 1 : 0);
    if (isFull && !this.#goesBefore(at, to, cost)) return;
    for (; at > start && this.#goesBefore(at - 1, to, cost); at--) {
      targets[at] = targets[at - 1];
      costs[at] = costs[at - 1];
    }
    targets[at] = to;
    costs[at] = cost;
    if (!isFull) counts[beat]++;
  }

  #goesBefore(at: number, to: number, cost: number): boolean {
    return cost < this.costs[at] || (cost === this.costs[at] && to < this.targets[at]);
  }
}
