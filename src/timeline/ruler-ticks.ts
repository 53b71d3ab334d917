import type { App } from '../core/app';
import { formatRulerSeconds, pickBeatRulerStep, pickTimeRulerStep } from '../core/ui/ruler-steps';
import { formatTimeText, getTimecodeSecond, type TimeOptions } from '../core/ui/time-format';

const labelSpacing = 70;
const beatTickSpacing = 10;
/** Steps in samples, for ticks less than a millisecond apart, since round times would lie between samples. */
const sampleSteps = [1, 2, 5, 10, 20, 50, 100, 200];

/** The format and the sample rate of the times on a ruler. */
export interface TimeScale {
  readonly rate: number;
  readonly format: string;
  readonly options: TimeOptions;
}

/** The distances of a ruler's labelled (major) and unlabelled (minor) ticks, in frames. */
interface RulerTicks {
  readonly major: number;
  readonly minor: number;
  label(frame: number): string;
}

export function pickRulerTicks(framesPerPixel: number, { rate, format, options }: TimeScale): RulerTicks {
  const fullLabel = (frame: number) => formatTimeText(Math.round(frame), rate, format, options);
  if (format === 'bars') {
    return {
      major: pickBeatRulerStep(framesPerPixel, rate, options, labelSpacing),
      minor: pickBeatRulerStep(framesPerPixel, rate, options, beatTickSpacing),
      label: fullLabel,
    };
  }
  const seconds = pickTimeRulerStep(framesPerPixel / rate, labelSpacing);
  const samples = sampleSteps.find((step) => step >= framesPerPixel * labelSpacing);
  if (format === 'samples' && seconds < 0.001 && samples) {
    return { major: samples, minor: Math.max(1, samples / 10), label: fullLabel };
  }
  const shortLabel = (frame: number) => formatRulerSeconds(Math.max(0, frame / rate), seconds);
  const second = getTimecodeSecond(format, options) * rate;
  return {
    major: seconds * second,
    minor: minorTickStep(seconds) * second,
    label: format === 'decimal' || format === 'compact' ? shortLabel : fullLabel,
  };
}

/** Returns the minor step for a major one, so that minor ticks are at round times. */
function minorTickStep(seconds: number): number {
  if (seconds >= 60) return seconds / 4;
  if (/^[0.]*5/.test(String(seconds))) return seconds / 5;
  return seconds / (seconds >= 1 && seconds % 3 === 0 ? 3 : 2);
}

/** Returns the multiples of a step within a view, including those at its edges despite rounding errors. */
export function multiplesBetween(step: number, start: number, end: number): number[] {
  const first = Math.ceil(start / step - 1e-9);
  const last = Math.floor(end / step + 1e-9);
  return Array.from({ length: Math.max(0, last - first + 1) }, (_, i) => (first + i) * step);
}

/** The unit at the left end of the ruler. */
export function rulerUnit(format: string): string {
  if (format === 'samples') return 'smpl';
  if (format === 'bars') return 'bars';
  return format === 'frames' || format.startsWith('smpte') ? 'hmsf' : 'hms';
}

export function timeScaleOf(app: App, rate: number): TimeScale {
  return { rate, format: app.prefs.get('timeFormat'), options: app.timeOptions() };
}
