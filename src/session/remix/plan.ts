import type { ClipRemix } from '../records';
import type { MusicAnalysis } from './analysis';
import { type JumpCandidates, jumpCandidates } from './jumps';

export type RemixSegments = ClipRemix['segments'];

export interface PlanOptions {
  /** Where the remix begins, in frames of the source. It always ends with the music. */
  start?: number;
  /** How long it should be, in frames. */
  target: number;
  /** 0 for short passages that fit the target better, 1 for long ones with fewer joins. */
  edit?: number;
  balance?: number;
  maxJump?: number;
  beatsPerBar?: number;
  tolerance?: number;
}

export interface RemixPlan {
  /** The passages of the source to play one after another. */
  readonly segments: RemixSegments;
  readonly length: number;
  readonly target: number;
  /** How far the length may miss the target and still fit. */
  readonly tolerance: number;
  readonly fits: boolean;
  readonly jumps: number;
  readonly cost: number;
  readonly bpm: number;
}

/** What bounds the time and the memory of planning. */
const maxPlanCells = 6_000_000;
const fewestBeats = 4;
/** What a beat between length and target costs beside bad joins. */
const missCost = 0.15;

/** The fewest beats to play between two joins, and what each join costs. */
export function editShape(edit = 0.5): { minRun: number; jumpCost: number } {
  const long = Math.min(1, Math.max(0, edit || 0));
  return { minRun: Math.round(2 + 14 * long), jumpCost: 0.05 + 0.6 * long };
}

export function segmentsLength(segments: RemixSegments): number {
  return segments.reduce((sum, [from, to]) => sum + Math.max(0, to - from), 0);
}

/** Whether music has become shorter or longer since it was remixed. Its beats lie elsewhere then, or nowhere. */
export function isMusicCut({ segments }: Pick<ClipRemix, 'segments'>, length: number): boolean {
  // Every plan ends with the music.
  return segments.at(-1)?.[1] !== length;
}

/**
 * Chooses a way through music from a start to its end that takes about as long as wanted: passages of whole beats,
 * joined where the music sounds alike.
 */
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
  if (first < 0 || beats.length - first < fewestBeats) {
    throw new Error('This clip has too few beats to remix. Remix works on music with a steady beat.');
  }
  const last = beats.length - 1;
  const beatLength = medianLength(beats.subarray(first)) || period || 1;
  const tolerance = options.tolerance ?? Math.max(beatLength, Math.round(0.25 * rate));
  const { minRun, jumpCost } = editShape(edit);
  const run = Math.max(1, Math.min(minRun, last - first));
  const jumps = findJumps(analysis, { balance, first, maxJump, beatsPerBar });
  const leadIn = beats[first] - start;
  const tail = length - beats[last];
  const wantedBeats = (target - leadIn - tail) / beatLength;
  let most = Math.max(run + 2, Math.ceil(wantedBeats + tolerance / beatLength) + 2);
  let choice: { table: PlanTable; count: number } | null = null;
  for (let round = 0; round < 6; round++) {
    if ((last - first + 1) * (most + 1) > maxPlanCells) {
      if (choice) break;
      throw new Error('The remix target is too long for this music. Try a shorter duration.');
    }
    const table = new PlanTable({ beats, first, run, most, leadIn, jumps, jumpCost });
    const { best, closest, longest } = chooseEnd(table, target - tail, tolerance, beatLength);
    const chosen = best ?? closest;
    if (chosen !== null) choice = { table, count: chosen };
    if (best !== null) break;
    // A larger table cannot bring it nearer.
    if (closest !== null && table.framesAtEnd(longest) + tail >= target) break;
    most = Math.ceil(1.6 * most) + run;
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
 * Which number of beats makes the best remix: the cheapest of those within the tolerance, the one nearest to the
 * target, and the largest that reaches the end at all.
 */
function chooseEnd(table: PlanTable, target: number, tolerance: number, beatLength: number) {
  let best: number | null = null;
  let closest: number | null = null;
  let longest = 0;
  let bestScore = Number.POSITIVE_INFINITY;
  let leastMiss = Number.POSITIVE_INFINITY;
  for (let count = 0; count <= table.most; count++) {
    const cost = table.costAtEnd(count);
    if (cost === Number.POSITIVE_INFINITY) continue;
    longest = count;
    const miss = Math.abs(table.framesAtEnd(count) - target);
    const score = cost + (missCost * miss) / beatLength;
    if (miss <= tolerance && score < bestScore) {
      bestScore = score;
      best = count;
    }
    if (miss < leastMiss) {
      leastMiss = miss;
      closest = count;
    }
  }
  return { best, closest, longest };
}

interface PlanInput {
  readonly beats: Int32Array;
  readonly first: number;
  /** Beats that are played at least between two joins. */
  readonly run: number;
  /** Beats that are played at most. */
  readonly most: number;
  readonly leadIn: number;
  readonly jumps: JumpCandidates;
  readonly jumpCost: number;
}

/**
 * The cheapest way to arrive at each beat after each number of beats. Going on costs nothing; a jump costs as much as
 * it is heard, and a run of beats follows it.
 */
class PlanTable {
  readonly most: number;
  readonly #input: PlanInput;
  /** Beats from the first one on: what one row of the table holds. */
  readonly #width: number;
  readonly #costs: Float32Array;
  /** Played until the beat begins. */
  readonly #frames: Uint32Array;
  /** The cell that it was reached from. No way leads on from cell 0, so that stands for the beginning. */
  readonly #origins: Uint32Array;

  constructor(input: PlanInput) {
    const { beats, first, run, most, leadIn } = input;
    this.#input = input;
    this.most = most;
    this.#width = beats.length - first;
    const cells = this.#width * (most + 1);
    this.#costs = new Float32Array(cells).fill(Number.POSITIVE_INFINITY);
    this.#frames = new Uint32Array(cells);
    this.#origins = new Uint32Array(cells);
    const begin = run * this.#width + run;
    this.#costs[begin] = 0;
    this.#frames[begin] = leadIn + beats[first + run] - beats[first];
    for (let count = run; count < most; count++) this.#leaveRow(count);
  }

  costAtEnd(count: number): number {
    return this.#costs[(count + 1) * this.#width - 1];
  }

  framesAtEnd(count: number): number {
    return this.#frames[(count + 1) * this.#width - 1];
  }

  /** The passages that lead to the last beat after so many beats, and on to the end of the music. */
  readSegments(count: number, start: number, end: number): [from: number, to: number][] {
    const { beats, first } = this.#input;
    const segments: [number, number][] = [];
    let to = end;
    for (let cell = (count + 1) * this.#width - 1; this.#origins[cell] > 0; cell = this.#origins[cell]) {
      const origin = this.#origins[cell];
      const beat = cell % this.#width;
      const left = origin % this.#width;
      const played = Math.floor(cell / this.#width) - Math.floor(origin / this.#width);
      if (played === 1 && beat === left + 1) continue;
      segments.unshift([beats[first + beat - (played - 1)], to]);
      to = beats[first + left + 1];
    }
    return [[start, to], ...segments];
  }

  #leaveRow(count: number): void {
    const { beats, first, run, most, jumps, jumpCost } = this.#input;
    const { counts, targets, costs: jumpCosts, perBeat } = jumps;
    const costs = this.#costs;
    const width = this.#width;
    const row = count * width;
    const landing = row + (1 + run) * width + run - first;
    const canJump = count + 1 + run <= most;
    for (let beat = 0; beat < width - 1; beat++) {
      const cell = row + beat;
      const cost = costs[cell];
      if (cost === Number.POSITIVE_INFINITY) continue;
      const frames = this.#frames[cell] + beats[first + beat + 1] - beats[first + beat];
      if (isCheaper(cost, costs[cell + width + 1])) this.#arrive(cell + width + 1, cell, cost, frames);
      const start = (first + beat) * perBeat;
      const end = canJump ? start + counts[first + beat] : start;
      for (let jump = start; jump < end; jump++) {
        const to = targets[jump];
        const total = cost + jumpCosts[jump] + jumpCost;
        if (to + run >= beats.length || !isCheaper(total, costs[landing + to])) continue;
        this.#arrive(landing + to, cell, total, frames + beats[to + run] - beats[to]);
      }
    }
  }

  #arrive(cell: number, origin: number, cost: number, frames: number): void {
    this.#costs[cell] = cost;
    this.#frames[cell] = frames;
    this.#origins[cell] = origin;
  }
}

/** Rounding makes no way cheaper than another: of equal ones the first stays. */
function isCheaper(cost: number, than: number): boolean {
  return Math.fround(cost) < than - 1e-9;
}
