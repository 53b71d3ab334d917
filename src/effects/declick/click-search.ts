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

/** How an effect looks for clicks, and which ones it repairs. */
export interface ClickSearch {
  readonly detector: ClickDetectorSettings;
  readonly passes: number;
  /** What there is to say of a click, out of how far the detector has it stand out and the sound around it. */
  measure(
    ratio: number,
    samples: Float32Array,
    start: number,
    end: number,
  ): Pick<Detection, 'level' | 'db' | 'core'>;
  /** Those to repair, each with its level as a multiple of what was asked for. */
  select(found: readonly DetectedRange[]): readonly DetectedRange[];
}

/** The DeClicker repairs whatever it finds. */
export function declickerSearch(values: ClickSearchValues): ClickSearch {
  const { passes, ...detector } = clickDetectSettings(values);
  return {
    detector,
    passes,
    measure: (ratio) => ({ level: ratio / detector.k }),
    select: (found) => found,
  };
}

/** The Click/Pop Eliminator finds whatever its Detect curve may accept, and asks the curves then. */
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
