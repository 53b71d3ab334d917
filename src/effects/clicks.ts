import { roundTo } from '../core/numbers';

/** The curves and switches that tell a click to repair from one to leave. */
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
  /** Leaves clicks between the two curves alone. */
  readonly verify: boolean;
  /** Leaves light crackle alone. */
  readonly crackle: boolean;
}

export interface Click {
  /** How far it stands out, from 0 to 150. */
  readonly strength: number;
  /** The level around it. */
  readonly db: number;
  /** Samples of the click itself. */
  readonly core: number;
}

/** The detector of the DSP module measures ratios; people see strengths. */
export function clickRatio(strength: number): number {
  return 2 + 0.2 * Math.max(0, strength);
}

export function clickStrength(ratio: number): number {
  return Math.max(0, (ratio - 2) / 0.2);
}

/** The ratio at which every click is found that the Detect curve can accept. */
export function clickDetectLevel({ detectMin, detectAvg, detectMax }: ClickCurves): number {
  return clickRatio(Math.min(detectMin, detectAvg, detectMax));
}

/** How the DeClicker has the DSP module look for clicks. */
export interface ClickSearchValues {
  readonly sensitivity: number;
  readonly discrimination: number;
  readonly runSize: number;
  readonly bigPops: boolean;
  /** Percent of a click that is repaired beyond it, at each side. */
  readonly oversample: number;
  readonly passes: number;
}

/** The same as the detector takes it. */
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

/** The longest click in samples. */
export function clickMaxRun({ runSize, bigPops }: { runSize: number; bigPops: boolean }): number {
  return bigPops ? 4 * runSize : runSize;
}

/** The samples of a click itself, out of a run that reaches beyond it by `oversample` of its length at each side. */
export function clickCoreWidth(run: number, oversample: number): number {
  return Math.max(1, Math.round((run - 2) / (1 + 2 * oversample)));
}

/** What a run has on each side of a click of so many samples. */
export function clickMargin(run: number, core: number): number {
  return Math.max(0, Math.floor((run - core) / 2));
}

/** A corner of the Detect or the Reject curve, and the parameters that hold its place. */
export interface ClickLevelPoint {
  readonly db: number;
  readonly t: number;
  readonly id: keyof ClickCurves;
  readonly levelId: keyof ClickCurves;
}

export function clickLevelPoints(values: ClickCurves, curve: 'detect' | 'reject'): ClickLevelPoint[] {
  return (['Min', 'Avg', 'Max'] as const)
    .map((place) => {
      const id = `${curve}${place}` as const;
      const levelId = `level${place}` as const;
      return { db: values[levelId], t: values[id], id, levelId };
    })
    .sort((a, b) => a.db - b.db);
}

/** The strength that a curve asks for at a level. */
export function clickCurveAt(points: readonly ClickLevelPoint[], db: number): number {
  const next = points.findIndex((point) => point.db >= db);
  if (next <= 0) return points.at(next)!.t;
  const from = points[next - 1];
  const to = points[next];
  return from.t + ((to.t - from.t) * (db - from.db)) / (to.db - from.db);
}

/** What the curves make of a click: 0 for what is none, 1 for one to leave and 2 for one to repair. */
type ClickClass = 0 | 1 | 2;

export function classifyClick(click: Click, values: ClickCurves): ClickClass {
  return createClickClassifier(values)(click);
}

/** The same for many clicks. */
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

/** How many times as far as the Detect curve asks a click stands out. Its level is its strength. */
export function clickExcess(values: ClickCurves): (click: { level: number; db?: number }) => number {
  const detection = clickLevelPoints(values, 'detect');
  return ({ level, db }) => clickRatio(level) / clickRatio(clickCurveAt(detection, db!));
}

/** Both curves for a sensitivity of 1 to 100 and a discrimination of 0 to 400. */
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

/** Samples before a click, and as many behind it, that tell the level around it. */
export const clickContextSamples = 1024;

/** The mean power of two stretches, as far as there are samples. */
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

/** Places for the curves' corners, out of levels measured all over the audio. Null for silence. */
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
