import {
  type ClickCurves,
  type ClickSearchValues,
  clickClassifier,
  clickContextSamples,
  clickCoreWidth,
  clickDetectLevel,
  clickDetectSettings,
  clickExcess,
  clickMaxRun,
  clickStrength,
  windowPowerDb,
} from '../clicks';
import type { FoundPlace, Hit } from '../hits';
import type { ClickDetection } from './detect-clicks';

/** How an effect looks for clicks, and which ones it repairs. */
export interface ClickSearch {
  readonly detection: ClickDetection;
  readonly passes: number;
  /** What there is to say of a click, out of how far the detector has it stand out and the sound around it. */
  measure(
    ratio: number,
    samples: Float32Array,
    start: number,
    end: number,
  ): Pick<Hit, 'level' | 'db' | 'core'>;
  /** Those to repair, each with its level as a multiple of what was asked for. */
  choose(found: readonly FoundPlace[]): readonly FoundPlace[];
}

/** The DeClicker repairs whatever it finds. */
export function searchOfDeclicker(values: ClickSearchValues): ClickSearch {
  const { passes, ...detection } = clickDetectSettings(values);
  return {
    detection,
    passes,
    measure: (ratio) => ({ level: ratio / detection.k }),
    choose: (found) => found,
  };
}

/** The Click/Pop Eliminator finds whatever its Detect curve may accept, and asks the curves then. */
export function searchOfEliminator(values: ClickSearchValues & ClickCurves): ClickSearch {
  const ratio = clickDetectLevel(values);
  const oversample = values.oversample / 100;
  const classify = clickClassifier(values);
  const excess = clickExcess(values);
  return {
    detection: { k: ratio, disc: ratio, maxRun: clickMaxRun(values), oversample },
    passes: values.passes,
    measure: (ratio, samples, start, end) => ({
      level: clickStrength(ratio),
      db: windowPowerDb(samples, start - clickContextSamples, start, end, end + clickContextSamples),
      core: clickCoreWidth(end - start, oversample),
    }),
    choose: (found) =>
      found
        .filter(({ level, db, core }) => classify({ strength: level, db: db!, core: core! }) === 2)
        .map((click) => ({ ...click, level: excess(click) })),
  };
}
