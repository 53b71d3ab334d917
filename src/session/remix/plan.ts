import type { ClipRemix } from '../records';
import type { MusicAnalysis } from './analysis';
import { type JumpCandidates, jumpCandidates } from './jumps';

export type RemixSegments = ClipRemix['segments'];

export interface PlanOptions {
  /** The start of the remix, in frames of the source. Its end is always that of the music. */
  start?: number;
  /** The requested length, in frames. */
  target: number;
  /** 0: short segments that fit the target better. 1: long segments with fewer joins. */
  edit?: number;
  balance?: number;
  maxJump?: number;
  beatsPerBar?: number;
  tolerance?: number;
}

export interface RemixPlan {
  /** The ranges of the source to play one after the other. */
  readonly segments: RemixSegments;
  readonly length: number;
  readonly target: number;
  /** The largest deviation from the target that counts as a fit, in frames. */
  readonly tolerance: number;
  readonly fits: boolean;
  readonly jumps: number;
  readonly cost: number;
  readonly bpm: number;
}

/** Limits the time and memory for planning. */
const maxPlanCells = 6_000_000;
const minBeats = 4;
/** The cost of each beat by which the length misses the target. */
const missCost = 0.15;

/** The minimum number of beats between two joins, and the cost of each join. */
export function editShape(edit = 0.5): { minRun: number; jumpCost: number } {
  const long = Math.min(1, Math.max(0, edit || 0));
  return { minRun: Math.round(2 + 14 * long), jumpCost: 0.05 + 0.6 * long };
}

export function segmentsLength(segments: RemixSegments): number {
  return segments.reduce((sum, [from, to]) => sum + Math.max(0, to - from), 0);
}

/** Whether the length of the music has changed since it was remixed, which invalidates its beats. */
export function isMusicCut({ segments }: Pick<ClipRemix, 'segments'>, length: number): boolean {
  // The last segment of every plan ends with the music.
  return segments.at(-1)?.[1] !== length;
}

/** Plans a remix of about the requested length: segments of whole beats, joined where the music sounds similar. */
export function planRemix(
  analysis: MusicAnalysis,
  options: PlanOptions,
  findJumps = jumpCandidates,
): RemixPlan {
  const { beats, length, rate, period, bpm } = analysis;
  const { edit, balance, maxJump, beatsPerBar } = options;
  const start = Math.min(length, Math.max(0, Math.round(options.start ?? 0)));
  const target = Math.max(1, Math.round(options.target));
  const first = beats.findIndex((beat) => beat >= start);
  if (first < 0 || beats.length - first < minBeats) {
    throw new Error('This clip has too few beats to remix. Remix works on music with a steady beat.');
  }
  const last = beats.length - 1;
  const beatLength = medianLength(beats.subarray(first)) || period || 1;
  const tolerance = options.tolerance ?? Math.max(beatLength, Math.round(0.25 * rate));
  const { minRun, jumpCost } = editShape(edit);
  const minSegmentBeats = Math.max(1, Math.min(minRun, last - first));
  const jumps = findJumps(analysis, { balance, first, maxJump, beatsPerBar });
  const leadIn = beats[first] - start;
  const tail = length - beats[last];
  const targetBeats = (target - leadIn - tail) / beatLength;
  let maxPlayed = Math.max(minSegmentBeats + 2, Math.ceil(targetBeats + tolerance / beatLength) + 2);
  let choice: { table: PlanTable; count: number } | null = null;
  for (let round = 0; round < 6; round++) {
    if ((last - first + 1) * (maxPlayed + 1) > maxPlanCells) {
      if (choice) break;
      throw new Error('The remix target is too long for this music. Try a shorter duration.');
    }
    const table = new PlanTable({ beats, first, minSegmentBeats, maxPlayed, leadIn, jumps, jumpCost });
    const { best, closest, maxReachable } = chooseBeatCount(table, target - tail, tolerance, beatLength);
    const chosen = best ?? closest;
    if (chosen !== null) choice = { table, count: chosen };
    if (best !== null) break;
    // More beats can't come closer to the target.
    if (closest !== null && table.framesAtEnd(maxReachable) + tail >= target) break;
    maxPlayed = Math.ceil(1.6 * maxPlayed) + minSegmentBeats;
  }
  if (!choice) throw new Error('No remix path reaches the end of this music.');
  const segments = choice.table.readSegments(choice.count, start, length);
  const planned = segmentsLength(segments);
  return {
    segments,
    length: planned,
    target,
    tolerance,
    fits: Math.abs(planned - target) <= tolerance,
    jumps: segments.length - 1,
    cost: choice.table.costAtEnd(choice.count),
    bpm,
  };
}

function medianLength(beats: Int32Array): number {
  const lengths = beats.subarray(1).map((beat, i) => beat - beats[i]);
  return lengths.sort()[Math.floor(lengths.length / 2)];
}

/**
 * Chooses the number of beats: `best` is the cheapest one within the tolerance, `closest` the one nearest to the
 * target, and `maxReachable` the largest one for which a path to the end exists.
 */
function chooseBeatCount(table: PlanTable, target: number, tolerance: number, beatLength: number) {
  let best: number | null = null;
  let closest: number | null = null;
  let maxReachable = 0;
  let bestScore = Number.POSITIVE_INFINITY;
  let minMiss = Number.POSITIVE_INFINITY;
  for (let count = 0; count <= table.maxPlayed; count++) {
    const cost = table.costAtEnd(count);
    if (cost === Number.POSITIVE_INFINITY) continue;
    maxReachable = count;
    const miss = Math.abs(table.framesAtEnd(count) - target);
    const score = cost + (missCost * miss) / beatLength;
    if (miss <= tolerance && score < bestScore) {
      bestScore = score;
      best = count;
    }
    if (miss < minMiss) {
      minMiss = miss;
      closest = count;
    }
  }
  return { best, closest, maxReachable };
}

interface PlanInput {
  readonly beats: Int32Array;
  readonly first: number;
  /** The minimum number of beats between two joins. */
  readonly minSegmentBeats: number;
  /** The maximum number of beats of the remix. */
  readonly maxPlayed: number;
  readonly leadIn: number;
  readonly jumps: JumpCandidates;
  readonly jumpCost: number;
}

/**
 * Dynamic programming over the beats of the source and the number of beats played so far. Continuing with the next beat
 * costs nothing. A jump costs as much as it is audible, and is followed by at least `minSegmentBeats` beats.
 */
class PlanTable {
  readonly maxPlayed: number;
  readonly #input: PlanInput;
  /** The number of beats in a row of the table. */
  readonly #width: number;
  readonly #costs: Float32Array;
  /** The frames played before each cell. */
  readonly #frames: Uint32Array;
  /** The previous cell on the best path. 0: the start, since no path leads through cell 0. */
  readonly #origins: Uint32Array;

  constructor(input: PlanInput) {
    const { beats, first, minSegmentBeats, maxPlayed, leadIn } = input;
    this.#input = input;
    this.maxPlayed = maxPlayed;
    this.#width = beats.length - first;
    const cells = this.#width * (maxPlayed + 1);
    this.#costs = new Float32Array(cells).fill(Number.POSITIVE_INFINITY);
    this.#frames = new Uint32Array(cells);
    this.#origins = new Uint32Array(cells);
    const begin = minSegmentBeats * this.#width + minSegmentBeats;
    this.#costs[begin] = 0;
    this.#frames[begin] = leadIn + beats[first + minSegmentBeats] - beats[first];
    for (let count = minSegmentBeats; count < maxPlayed; count++) this.#relaxRow(count);
  }

  costAtEnd(count: number): number {
    return this.#costs[(count + 1) * this.#width - 1];
  }

  framesAtEnd(count: number): number {
    return this.#frames[(count + 1) * this.#width - 1];
  }

  /** Traces the path that ends after `count` beats, and returns its segments. */
  readSegments(count: number, start: number, end: number): [from: number, to: number][] {
    const { beats, first } = this.#input;
    const segments: [number, number][] = [];
    let to = end;
    for (let cell = (count + 1) * this.#width - 1; this.#origins[cell] > 0; cell = this.#origins[cell]) {
      const origin = this.#origins[cell];
      const beat = cell % this.#width;
      const previousBeat = origin % this.#width;
      const played = Math.floor(cell / this.#width) - Math.floor(origin / this.#width);
      if (played === 1 && beat === previousBeat + 1) continue;
      segments.unshift([beats[first + beat - (played - 1)], to]);
      to = beats[first + previousBeat + 1];
    }
    return [[start, to], ...segments];
  }

  #relaxRow(count: number): void {
    const { beats, first, minSegmentBeats, maxPlayed, jumps, jumpCost } = this.#input;
    const { counts, targets, costs: jumpCosts, perBeat } = jumps;
    const costs = this.#costs;
    const width = this.#width;
    const row = count * width;
    const landing = row + (1 + minSegmentBeats) * width + minSegmentBeats - first;
    const canJump = count + 1 + minSegmentBeats <= maxPlayed;
    for (let beat = 0; beat < width - 1; beat++) {
      const cell = row + beat;
      const cost = costs[cell];
      if (cost === Number.POSITIVE_INFINITY) continue;
      const frames = this.#frames[cell] + beats[first + beat + 1] - beats[first + beat];
      if (isCheaper(cost, costs[cell + width + 1])) this.#setCell(cell + width + 1, cell, cost, frames);
      const start = (first + beat) * perBeat;
      const end = canJump ? start + counts[first + beat] : start;
      for (let jump = start; jump < end; jump++) {
        const to = targets[jump];
        const total = cost + jumpCosts[jump] + jumpCost;
        if (to + minSegmentBeats >= beats.length || !isCheaper(total, costs[landing + to])) continue;
        this.#setCell(landing + to, cell, total, frames + beats[to + minSegmentBeats] - beats[to]);
      }
    }
  }

  #setCell(cell: number, origin: number, cost: number, frames: number): void {
    this.#costs[cell] = cost;
    this.#frames[cell] = frames;
    this.#origins[cell] = origin;
  }
}

/** Compares as 32-bit floats with a tolerance, so that rounding errors don't replace equal paths. */
function isCheaper(cost: number, other: number): boolean {
  return Math.fround(cost) < other - 1e-9;
}
