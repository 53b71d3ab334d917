/** A linear or logarithmic mapping between frequencies and the height of a lane. */
export interface FrequencyScale {
  readonly log: boolean;
  readonly lo: number;
  readonly hi: number;
  /** The relative height of a frequency: 0 at the bottom, 1 at the top. */
  toFrac(frequency: number): number;
  toHz(share: number): number;
}

export interface FrequencyTick {
  readonly f: number;
  /** The distance from the top in layout pixels. */
  readonly y: number;
  readonly label: string;
}

/** The lowest frequency on a logarithmic scale. */
export const minLogFrequency = 20;
/** The minimum range of a view in Hz. */
const minViewHz = 20;
const edgeGap = 4;

/** Round frequencies for logarithmic scales, in order of importance. */
const logTicks = [[1], [2, 5], [3], [1.5, 4, 6, 7, 8]].map((digits) =>
  [1, 10, 100, 1000, 10_000, 100_000].flatMap((power) => digits.map((digit) => digit * power)),
);
const linearSteps = [1, 2, 5, 10, 20, 50, 100, 200, 250, 500, 1000, 2000, 2500, 5000, 10_000, 20_000, 50_000];

export function frequencyScale(range: { log: boolean; lo: number; hi: number }): FrequencyScale {
  const { log } = range;
  const hi = Math.max(range.hi, 1);
  if (log) {
    const lo = Math.max(minLogFrequency, Math.min(range.lo, hi / 2));
    const span = Math.log(hi / lo);
    return {
      log,
      lo,
      hi,
      toFrac: (frequency) => Math.log(Math.max(frequency, 1e-6) / lo) / span,
      toHz: (share) => lo * Math.exp(share * span),
    };
  }
  const lo = Math.max(0, Math.min(range.lo, hi - 1));
  return {
    log,
    lo,
    hi,
    toFrac: (frequency) => (frequency - lo) / (hi - lo),
    toHz: (share) => lo + share * (hi - lo),
  };
}

/** The labelled frequencies beside a lane: as many as fit with a minimum distance of `gap` pixels. */
export function frequencyTicks(scale: FrequencyScale, height: number, gap = 18): FrequencyTick[] {
  const place = (f: number): FrequencyTick => ({
    f,
    y: (1 - scale.toFrac(f)) * height,
    label: f < 1000 ? String(f) : `${f / 1000}k`,
  });
  const fits = ({ y }: FrequencyTick) => y >= edgeGap && y <= height - edgeGap;
  if (!scale.log)
    return linearTicks(scale, Math.max(1, Math.floor(height / gap)))
      .map(place)
      .filter(fits);
  const ticks: FrequencyTick[] = [];
  for (const frequencies of logTicks) {
    for (const f of frequencies.toSorted((a, b) => a - b)) {
      const tick = place(f);
      const free = ticks.every(({ y }) => Math.abs(y - tick.y) >= gap);
      if (f >= scale.lo && f <= scale.hi && fits(tick) && free) ticks.push(tick);
    }
  }
  return ticks.sort((a, b) => a.f - b.f);
}

function linearTicks({ lo, hi }: FrequencyScale, maxTicks: number): number[] {
  const step = linearSteps.find((width) => (hi - lo) / width <= maxTicks) ?? linearSteps.at(-1)!;
  const first = Math.ceil(lo / step);
  return Array.from({ length: Math.max(0, Math.floor(hi / step) - first + 1) }, (_, i) => (first + i) * step);
}

/**
 * Zooms a range of frequencies around an anchor, by default its centre. Factors below 1 zoom in. Returns the same range
 * if the new one would be too narrow.
 */
export function zoomFrequencyRange(
  range: { log: boolean; lo: number; hi: number },
  factor: number,
  nyquist: number,
  anchor?: number,
): { lo: number; hi: number } {
  const scale = frequencyScale(range);
  const center = scale.toFrac(anchor ?? scale.toHz(0.5));
  const lo = scale.toHz(center - center * factor);
  const hi = Math.min(nyquist, scale.toHz(center + (1 - center) * factor));
  if (hi - lo < minViewHz) return { lo: range.lo, hi: range.hi };
  const floor = range.log ? minLogFrequency : 0;
  return { lo: lo <= floor + 1e-6 ? 0 : lo, hi };
}

/** The grid lines of a graph from 0 Hz up to a frequency. Recordings with high sample rates get fewer lines. */
export function linearFrequencyGrid(top: number): number[] {
  const step = top > 50_000 ? 10_000 : 2000;
  return Array.from({ length: Math.ceil(top / step) - 1 }, (_, i) => step * (i + 1));
}

/** Formats a frequency for rulers: 150, 1.5k, 12k. */
export function formatTickHz(frequency: number): string {
  if (frequency < 1000) return String(Math.round(frequency));
  const kilo = frequency / 1000;
  if (Number.isInteger(kilo)) return `${kilo}k`;
  return `${kilo >= 10 ? Math.round(kilo) : Number(kilo.toFixed(1))}k`;
}

/** "1,234 Hz", "12.3 kHz". */
export function formatHz(frequency: number): string {
  if (!Number.isFinite(frequency)) return '';
  if (frequency >= 10_000) return `${(frequency / 1000).toFixed(1)} kHz`;
  return `${Math.round(frequency).toLocaleString('en-US')} Hz`;
}

const noteNames = ['C', 'C#', 'D', 'D#', 'E', 'F', 'F#', 'G', 'G#', 'A', 'A#', 'B'];

/** Returns the nearest note, the deviation from it in cents, and its MIDI number. */
export function noteOfFrequency(frequency: number): { name: string; cents: number; midi: number } | null {
  if (!(frequency > 0)) return null;
  const exact = 69 + 12 * Math.log2(frequency / 440);
  const midi = Math.round(exact);
  return { name: noteName(midi), cents: Math.round((exact - midi) * 100), midi };
}

/** Returns the name of the nearest MIDI note: 69 is "A4". */
export function noteName(note: number): string {
  const midi = Math.round(note);
  const octave = Math.floor(midi / 12);
  return `${noteNames[midi - octave * 12]}${octave - 1}`;
}
