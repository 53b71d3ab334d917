export interface Tempo {
  readonly bpm: number;
  /** The beat period in frames of the envelope. Not rounded. */
  readonly period: number;
}

/** The range of tempos, in beats per minute. */
const minBpm = 40;
const maxBpm = 240;
const tempiPerOctave = 48;
/** The prior: a Gaussian on a logarithmic scale around the tempo that people prefer to tap. `spread` is in octaves. */
const preferredTempo = { bpm: 100, spread: 0.8 };
/** The tempo is estimated every `stepSeconds` from a window of `windowSeconds`. */
const windowSeconds = 12;
const stepSeconds = 4;
/** The cost of a change by one tempo step, relative to the best score. */
const transitionCost = 0.02;

/**
 * Estimates the tempo from the autocorrelation of an onset envelope. A Viterbi search over successive windows finds the
 * tempo with the best scores and the fewest changes.
 */
export function estimateTempo(envelope: Float32Array, rate: number, hop: number): Tempo {
  const framesPerSecond = rate / hop;
  const count = Math.round(tempiPerOctave * Math.log2(maxBpm / minBpm)) + 1;
  const lags = Float64Array.from(
    { length: count },
    (_, i) => (60 * framesPerSecond) / (minBpm * 2 ** (i / tempiPerOctave)),
  );
  const priors = lags.map((lag) => {
    const octaves = Math.log2((60 * framesPerSecond) / lag / preferredTempo.bpm) / preferredTempo.spread;
    return Math.exp(-0.5 * octaves * octaves);
  });
  const size = Math.round(windowSeconds * framesPerSecond);
  const step = Math.round(stepSeconds * framesPerSecond);
  const rows: Float64Array[] = [];
  for (let start = 0; start === 0 || start + size <= envelope.length + step / 2; start += step) {
    const correlations = autocorrelation(envelope.subarray(start, start + size), 4 * lags[0] + 2);
    rows.push(lags.map((lag, i) => priors[i] * scorePeriod(correlations, lag)));
  }
  const path = findTempoPath(rows);
  const octaves =
    path.reduce((sum, place, i) => sum + interpolatePeak(rows[i], place), 0) / path.length / tempiPerOctave;
  const bpm = minBpm * 2 ** octaves;
  return { bpm, period: (60 * framesPerSecond) / bpm };
}

/**
 * Scores a beat period by the autocorrelation at one beat and at bars of 4 or 3 beats. In syncopated music, bars are
 * more regular than beats.
 */
function scorePeriod(correlations: Float64Array, lag: number): number {
  const after = (beats: number) => Math.max(0, interpolate(correlations, beats * lag));
  const bars = Math.max(after(2) * after(4) ** 2, after(3) ** 3);
  return (after(1) * bars) ** 0.25;
}

/** The autocorrelation of an envelope without its mean, for each lag. */
function autocorrelation(envelope: Float32Array, lags: number): Float64Array {
  const mean = envelope.reduce((sum, value) => sum + value, 0) / Math.max(1, envelope.length);
  const centered = Float64Array.from(envelope, (value) => value - mean);
  return Float64Array.from({ length: Math.ceil(lags) }, (_, lag) => correlationAt(centered, lag));
}

function correlationAt(values: Float64Array, lag: number): number {
  let sum = 0;
  for (let i = lag; i < values.length; i++) sum += values[i] * values[i - lag];
  return sum / Math.max(1, values.length - lag);
}

/** Linear interpolation between two values. */
export function interpolate(values: Float32Array | Float64Array, at: number): number {
  const i = Math.floor(at);
  return values[i] + (at - i) * (values[i + 1] - values[i]);
}

/** Viterbi search: the position in each row with the highest sum of scores minus the cost of changes. */
function findTempoPath(rows: readonly Float64Array[]): number[] {
  const cost = transitionCost * Math.max(0, ...rows.flatMap((row) => Math.max(...row)));
  const origins: Int16Array[] = [];
  let totals = rows[0];
  for (const row of rows.slice(1)) {
    const origin = new Int16Array(row.length);
    totals = row.map((score, place) => {
      let best = Number.NEGATIVE_INFINITY;
      for (let from = Math.max(0, place - 8); from < Math.min(row.length, place + 9); from++) {
        const total = totals[from] - cost * Math.abs(place - from);
        if (total <= best) continue;
        best = total;
        origin[place] = from;
      }
      return best + score;
    });
    origins.push(origin);
  }
  const path = [totals.indexOf(Math.max(...totals))];
  for (const origin of origins.reverse()) path.unshift(origin[path[0]]);
  return path;
}

/** The position of a peak by parabolic interpolation. */
function interpolatePeak(values: Float64Array, at: number): number {
  const [left, middle, right] = [values[at - 1] ?? 0, values[at], values[at + 1] ?? 0];
  const curvature = left - 2 * middle + right;
  return curvature < 0 ? at + Math.min(0.5, Math.max(-0.5, (0.5 * (left - right)) / curvature)) : at;
}
