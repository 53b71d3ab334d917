import { roundTo } from '../core/numbers';

/** The settings that classify clicks: each curve has a threshold at three levels. */
export interface ClickCurves {
  readonly levelMin: number;
  readonly levelAvg: number;
  readonly levelMax: number;
  readonly detectMin: number;
  readonly detectAvg: number;
  readonly detectMax: number;
  readonly rejectMin: number;
  readonly rejectAvg: number;
  readonly rejectMax: number;
  /** Ignores clicks between the two curves. */
  readonly verify: boolean;
  /** Ignores light crackle. */
  readonly crackle: boolean;
}

export interface Click {
  /** The highest threshold that it reaches, from 0 to 150. */
  readonly strength: number;
  /** The level of the surrounding audio, in dB. */
  readonly db: number;
  /** The length of the click without its margins, in samples. */
  readonly core: number;
}

/** Converts a strength, as shown to users, to the detector's ratio of the prediction error to the usual error. */
export function clickRatio(strength: number): number {
  return 2 + 0.2 * Math.max(0, strength);
}

export function clickStrength(ratio: number): number {
  return Math.max(0, (ratio - 2) / 0.2);
}

/** The lowest ratio that the Detect curve can accept. */
export function clickDetectLevel({ detectMin, detectAvg, detectMax }: ClickCurves): number {
  return clickRatio(Math.min(detectMin, detectAvg, detectMax));
}

/** The settings of the click detector, as shown to users. */
export interface ClickSearchValues {
  readonly sensitivity: number;
  readonly discrimination: number;
  readonly runSize: number;
  readonly bigPops: boolean;
  /** The margin repaired on each side, in percent of the length of the click. */
  readonly oversample: number;
  readonly passes: number;
}

/** Converts the settings to the thresholds of the DSP module's detector. */
export function clickDetectSettings(values: ClickSearchValues) {
  const k = 2 + 0.15 * (100 - values.sensitivity);
  return {
    k,
    disc: k * (1 + values.discrimination / 100),
    maxRun: clickMaxRun(values),
    oversample: values.oversample / 100,
    passes: values.passes,
  };
}

/** The maximum length of a click, in samples. */
export function clickMaxRun({ runSize, bigPops }: { runSize: number; bigPops: boolean }): number {
  return bigPops ? 4 * runSize : runSize;
}

/** The length of a click within a detected run, which has a margin of `oversample` times that length on each side. */
export function clickCoreWidth(run: number, oversample: number): number {
  return Math.max(1, Math.round((run - 2) / (1 + 2 * oversample)));
}

/** The margin on each side of a click within its run, in samples. */
export function clickMargin(run: number, core: number): number {
  return Math.max(0, Math.floor((run - core) / 2));
}

/** A breakpoint of the Detect or Reject curve, and the parameters that store its threshold and level. */
export interface ClickLevelPoint {
  readonly db: number;
  readonly t: number;
  readonly id: keyof ClickCurves;
  readonly levelId: keyof ClickCurves;
}

export function clickLevelPoints(values: ClickCurves, curve: 'detect' | 'reject'): ClickLevelPoint[] {
  return (['Min', 'Avg', 'Max'] as const)
    .map((suffix) => {
      const id = `${curve}${suffix}` as const;
      const levelId = `level${suffix}` as const;
      return { db: values[levelId], t: values[id], id, levelId };
    })
    .sort((a, b) => a.db - b.db);
}

/** The threshold of a curve at a level, by linear interpolation. */
export function clickCurveAt(points: readonly ClickLevelPoint[], db: number): number {
  const next = points.findIndex((point) => point.db >= db);
  if (next <= 0) return points.at(next)!.t;
  const from = points[next - 1];
  const to = points[next];
  return from.t + ((to.t - from.t) * (db - from.db)) / (to.db - from.db);
}

/** 0: no click. 1: a click to ignore. 2: a click to repair. */
type ClickClass = 0 | 1 | 2;

export function classifyClick(click: Click, values: ClickCurves): ClickClass {
  return createClickClassifier(values)(click);
}

/** Returns a classifier that prepares the curves once for many clicks. */
export function createClickClassifier(values: ClickCurves): (click: Click) => ClickClass {
  const detection = clickLevelPoints(values, 'detect');
  const rejection = clickLevelPoints(values, 'reject');
  return ({ strength, db, core }) => {
    const detect = clickCurveAt(detection, db);
    if (strength < detect) return 0;
    if (values.crackle && core <= 4 && strength < 2 * detect + 10) return 0;
    return values.verify && strength < clickCurveAt(rejection, db) ? 1 : 2;
  };
}

/**
 * Returns a function for the ratio of a click to the threshold of the Detect curve. `level` is the strength of the
 * click.
 */
export function clickExcess(values: ClickCurves): (click: { level: number; db?: number }) => number {
  const detection = clickLevelPoints(values, 'detect');
  return ({ level, db }) => clickRatio(level) / clickRatio(clickCurveAt(detection, db!));
}

/** Calculates both curves from a sensitivity of 1 to 100 and a discrimination of 0 to 400. */
export function clickThresholds({
  sensitivity,
  discrimination,
}: {
  sensitivity: number;
  discrimination: number;
}) {
  const base = (100 - sensitivity) * 0.75;
  const at = (factor: number): [detect: number, reject: number] => {
    const strength = Math.min(150, base * factor);
    const rejected = clickStrength(clickRatio(strength) * (1 + discrimination / 100));
    return [Math.round(strength), Math.round(Math.min(150, rejected))];
  };
  const [detectMin, rejectMin] = at(0.8);
  const [detectAvg, rejectAvg] = at(1);
  const [detectMax, rejectMax] = at(2);
  return { detectMin, rejectMin, detectAvg, rejectAvg, detectMax, rejectMax };
}

/** The samples on each side of a click from which the surrounding level is measured. */
export const clickContextSamples = 1024;

/** The mean power of two ranges in dB, clamped to the existing samples. */
export function windowPowerDb(samples: Float32Array, a0: number, a1: number, b0: number, b1: number): number {
  let power = 0;
  let count = 0;
  for (const [start, end] of [
    [a0, a1],
    [b0, b1],
  ]) {
    for (let i = Math.max(0, start); i < Math.min(samples.length, end); i++, count++)
      power += samples[i] ** 2;
  }
  return power > 0 ? Math.max(-100, 10 * Math.log10(power / count)) : -100;
}

/** Suggests levels for the breakpoints of the curves from the levels of the audio. Null: silence. */
export function suggestClickLevels(levels: readonly number[]) {
  const audible = levels.filter((db) => Number.isFinite(db) && db > -80).sort((a, b) => a - b);
  if (audible.length === 0) return null;
  const loudest = audible[audible.length - 1];
  const mean = audible.reduce((sum, db) => sum + db, 0) / audible.length;
  const quiet = audible[Math.floor(0.1 * audible.length)];
  return {
    levelMax: roundTo(loudest, 1),
    levelAvg: roundTo(Math.min(mean, loudest - 1), 1),
    levelMin: roundTo(Math.min(quiet, mean - 2, loudest - 2), 1),
  };
}
