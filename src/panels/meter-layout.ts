import { gainToDb } from '../core/decibels';
import type { Prefs } from '../core/prefs';

/** What a meter can show below full scale, in dB. */
export const meterRanges: readonly number[] = [120, 96, 72, 60, 48, 24];

/** How the bars are drawn. */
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
  /** Where yellow and red begin, in dB below full scale. Red wins where they cross. */
  caution: number;
  warning: number;
}

export interface MeterTick {
  db: number;
  /** Along the bars, in pixels from the quiet end. */
  at: number;
  labelled: boolean;
}

/** Where everything of a meter lies on a surface. All lengths are in layout pixels. */
export interface MeterLayout {
  horizontal: boolean;
  range: number;
  length: number;
  thickness: number;
  cautionAt: number;
  warningAt: number;
  ticks: readonly MeterTick[];
}

/** A range outside the listed ones, as an imported file may hold, counts as the default. */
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

/** How far along the bars a level lies. */
function meterPosition({ range, length }: Pick<MeterLayout, 'range' | 'length'>, db: number): number {
  return Math.min(1, Math.max(0, (db + range) / range)) * length;
}

export function gainPosition(layout: MeterLayout, gain: number): number {
  return meterPosition(layout, gainToDb(gain));
}

/** A tick every few dB, with numbers as close as they stay legible. */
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
