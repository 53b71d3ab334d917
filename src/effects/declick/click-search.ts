import {
  type ClickCurves,
  type ClickSearchValues,
  clickContextSamples,
  clickCoreWidth,
  clickDetectLevel,
  clickDetectSettings,
  clickExcess,
  clickMaxRun,
  clickStrength,
  createClickClassifier,
  windowPowerDb,
} from '../clicks';
import type { DetectedRange, Detection } from '../detections';
import type { ClickDetectorSettings } from './detect-clicks';

/** The detection settings of an effect that repairs clicks, and its selection of clicks to repair. */
export interface ClickSearch {
  readonly detector: ClickDetectorSettings;
  readonly passes: number;
  /** Measures a click. `ratio` is its prediction error as a multiple of the usual one. */
  measure(
    ratio: number,
    samples: Float32Array,
    start: number,
    end: number,
  ): Pick<Detection, 'level' | 'db' | 'core'>;
  /** Selects the clicks to repair. Their level becomes a multiple of the detection threshold. */
  select(found: readonly DetectedRange[]): readonly DetectedRange[];
}

/** DeClicker repairs all detected clicks. */
export function declickerSearch(values: ClickSearchValues): ClickSearch {
  const { passes, ...detector } = clickDetectSettings(values);
  return {
    detector,
    passes,
    measure: (ratio) => ({ level: ratio / detector.k }),
    select: (found) => found,
  };
}

/**
 * Click/Pop Eliminator detects clicks with the lowest threshold of its Detect curve, and then classifies them by both
 * curves.
 */
export function eliminatorSearch(values: ClickSearchValues & ClickCurves): ClickSearch {
  const ratio = clickDetectLevel(values);
  const oversample = values.oversample / 100;
  const classify = createClickClassifier(values);
  const excess = clickExcess(values);
  return {
    detector: { k: ratio, disc: ratio, maxRun: clickMaxRun(values), oversample },
    passes: values.passes,
    measure: (ratio, samples, start, end) => ({
      level: clickStrength(ratio),
      db: windowPowerDb(samples, start - clickContextSamples, start, end, end + clickContextSamples),
      core: clickCoreWidth(end - start, oversample),
    }),
    select: (found) =>
      found
        .filter(({ level, db, core }) => classify({ strength: level, db: db!, core: core! }) === 2)
        .map((click) => ({ ...click, level: excess(click) })),
  };
}
