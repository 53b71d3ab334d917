import { gainToDb } from '../core/decibels';
import type { Prefs } from '../core/prefs';

/** The ranges of the meter below full scale, in dB. */
export const meterRanges: readonly number[] = [120, 96, 72, 60, 48, 24];

/** The appearance of the bars. */
export interface MeterStyle {
  led: boolean;
  gradient: boolean;
  valleys: boolean;
}

export interface MeterSettings extends MeterStyle {
  range: number;
  /** "static" holds peaks until they are reset. */
  peaks: 'dynamic' | 'static';
  orientation: 'auto' | 'horizontal' | 'vertical';
  /** The start of the yellow and the red zone, in dB relative to full scale. Red has priority. */
  caution: number;
  warning: number;
}

export interface MeterTick {
  db: number;
  /** The position along the bars, in pixels from the quiet end. */
  at: number;
  labelled: boolean;
}

/** The positions of all parts of a meter, in CSS pixels. */
export interface MeterLayout {
  horizontal: boolean;
  range: number;
  length: number;
  thickness: number;
  cautionAt: number;
  warningAt: number;
  ticks: readonly MeterTick[];
}

/** Reads the stored settings. Invalid values, such as from a settings file, are replaced by defaults. */
export function readMeterSettings(prefs: Prefs): MeterSettings {
  const range = prefs.get('meterRange');
  const orientation = prefs.get('meterOrientation');
  const warning = Math.min(0, prefs.get('meterWarning'));
  return {
    range: meterRanges.includes(range) ? range : 60,
    peaks: prefs.get('meterPeaks') === 'static' ? 'static' : 'dynamic',
    orientation: orientation === 'horizontal' || orientation === 'vertical' ? orientation : 'auto',
    caution: Math.min(warning, prefs.get('meterCaution')),
    warning,
    led: prefs.get('meterLed'),
    gradient: prefs.get('meterGradient'),
    valleys: prefs.get('meterValleys'),
  };
}

export function layOutMeter(width: number, height: number, settings: MeterSettings): MeterLayout {
  const { range, orientation, caution, warning } = settings;
  const horizontal = orientation === 'auto' ? width >= height : orientation === 'horizontal';
  const length = Math.max(0, horizontal ? width - 30 : height - 24);
  const across = horizontal ? height - 28 : width - 34;
  const thickness = Math.min(24, Math.max(4, across / 2 - 2));
  const at = (db: number) => meterPosition({ range, length }, db);
  const ticks = layOutTicks(range, length).map((tick) => ({ ...tick, at: at(tick.db) }));
  return { horizontal, range, length, thickness, cautionAt: at(caution), warningAt: at(warning), ticks };
}

/** The position of a level along the bars. */
function meterPosition({ range, length }: Pick<MeterLayout, 'range' | 'length'>, db: number): number {
  return Math.min(1, Math.max(0, (db + range) / range)) * length;
}

export function gainPosition(layout: MeterLayout, gain: number): number {
  return meterPosition(layout, gainToDb(gain));
}

/** Lays out the ticks, and labels as many as fit. */
function layOutTicks(range: number, length: number): Omit<MeterTick, 'at'>[] {
  const step = range <= 60 ? 3 : range <= 72 ? 6 : 12;
  let interval = step;
  while ((interval / range) * length < 22 && interval < range) interval += step;
  const count = Math.floor(range / step);
  return Array.from({ length: count + 1 }, (_, i) => {
    const db = (i - count) * step;
    return { db, labelled: db % interval === 0 };
  });
}
