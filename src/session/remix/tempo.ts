export interface Tempo {
  readonly bpm: number;
  /** Of a beat, in frames of the envelope; not whole. */
  readonly period: number;
}

/** In beats a minute. */
const slowest = 40;
const fastest = 240;
const tempiPerOctave = 48;
/** People tap along near this tempo, and ever less the further away it is, in octaves. */
const favourite = { bpm: 100, spread: 0.8 };
/** The tempo is read anew every `stepSeconds` from so much music. */
const windowSeconds = 12;
const stepSeconds = 4;
/** What a change of the tempo by one place costs, as a share of the best score. */
const changeCost = 0.02;

/**
 * The tempo that people would tap. Music is like itself one beat, two beats and a bar later; that is measured while it
 * goes on, and the tempo that wanders least and explains the most wins.
 */
export function estimateTempo(envelope: Float32Array, rate: number, hop: number): Tempo {
  const framesPerSecond = rate / hop;
  const count = Math.round(tempiPerOctave * Math.log2(fastest / slowest)) + 1;
  const lags = Float64Array.from(
    { length: count },
    (_, i) => (60 * framesPerSecond) / (slowest * 2 ** (i / tempiPerOctave)),
  );
  const priors = lags.map((lag) => {
    const octaves = Math.log2((60 * framesPerSecond) / lag / favourite.bpm) / favourite.spread;
    return Math.exp(-0.5 * octaves * octaves);
  });
  const size = Math.round(windowSeconds * framesPerSecond);
  const step = Math.round(stepSeconds * framesPerSecond);
  const rows: Float64Array[] = [];
  for (let start = 0; start === 0 || start + size <= envelope.length + step / 2; start += step) {
    const likeness = selfLikeness(envelope.subarray(start, start + size), 4 * lags[0] + 2);
    rows.push(lags.map((lag, i) => priors[i] * explain(likeness, lag)));
  }
  const path = steadiestPath(rows);
  const octaves =
    path.reduce((sum, place, i) => sum + summit(rows[i], place), 0) / path.length / tempiPerOctave;
  const bpm = slowest * 2 ** octaves;
  return { bpm, period: (60 * framesPerSecond) / bpm };
}

/**
 * How well a beat that long explains the music: the beat comes again, and so do bars of 4 or of 3, which syncopated music
 * keeps to more than to its beats.
 */
function explain(likeness: Float64Array, lag: number): number {
  const after = (beats: number) => Math.max(0, valueAt(likeness, beats * lag));
  const bars = Math.max(after(2) * after(4) ** 2, after(3) ** 3);
  return (after(1) * bars) ** 0.25;
}

/** How the envelope's ups and downs match those so many frames later, for each lag. */
function selfLikeness(envelope: Float32Array, lags: number): Float64Array {
  const mean = envelope.reduce((sum, value) => sum + value, 0) / Math.max(1, envelope.length);
  const centred = Float64Array.from(envelope, (value) => value - mean);
  return Float64Array.from({ length: Math.ceil(lags) }, (_, lag) => correlationAt(centred, lag));
}

function correlationAt(values: Float64Array, lag: number): number {
  let sum = 0;
  for (let i = lag; i < values.length; i++) sum += values[i] * values[i - lag];
  return sum / Math.max(1, values.length - lag);
}

/** The value between two others, by a straight line. */
export function valueAt(values: Float32Array | Float64Array, at: number): number {
  const i = Math.floor(at);
  return values[i] + (at - i) * (values[i + 1] - values[i]);
}

/** The place in each row that makes the highest sum while places change little. */
function steadiestPath(rows: readonly Float64Array[]): number[] {
  const cost = changeCost * Math.max(0, ...rows.flatMap((row) => Math.max(...row)));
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

/** Where the parabola through a value and its neighbours is highest. */
function summit(values: Float64Array, at: number): number {
  const [left, middle, right] = [values[at - 1] ?? 0, values[at], values[at + 1] ?? 0];
  const bend = left - 2 * middle + right;
  return bend < 0 ? at + Math.min(0.5, Math.max(-0.5, (0.5 * (left - right)) / bend)) : at;
}
