import { clamp } from '../core/numbers';
import type { EffectParam, NumberParam } from './params';
import { coerceParam } from './values';

export interface ParamTicks {
  /** `v` is the value, `x` its position from 0 to 1. */
  readonly major: readonly { readonly v: number; readonly x: number; readonly label: string }[];
  readonly minor: readonly number[];
}

export function isLogScale({ scale, min, max }: NumberParam): boolean {
  return scale === 'log' && min > 0 && min < max;
}

/** Converts a value to the position of a slider or knob, from 0 to 1. */
export function paramToPosition(param: NumberParam, value: number): number {
  const { min, max } = param;
  if (!(max > min)) return 0;
  const inside = clamp(value, min, max);
  return isLogScale(param) ? Math.log(inside / min) / Math.log(max / min) : (inside - min) / (max - min);
}

/** Converts the position of a slider to a value. On logarithmic scales it is rounded to three digits. */
export function paramFromPosition(param: NumberParam, position: number): number {
  const { min, max, step } = param;
  const at = clamp(position, 0, 1);
  if (!isLogScale(param)) return coerceParam(param, min + (max - min) * at);
  const value = min * (max / min) ** at;
  const grid = Math.max(step, 10 ** (Math.floor(Math.log10(value)) - 2));
  return coerceParam(param, at === 1 ? max : Math.round(value / grid) * grid);
}

/** Calculates the ticks of a slider: round values with labels, and finer ones between them. */
export function paramTicks(param: EffectParam, { maxLabels = 7 } = {}): ParamTicks {
  if (param.type !== 'number' || !(param.max > param.min)) return { major: [], minor: [] };
  const { major, minor } = isLogScale(param) ? logTicks(param, maxLabels) : linearTicks(param, maxLabels);
  return {
    major: major.map((v) => ({ v, x: paramToPosition(param, v), label: tickLabel(param, v) })),
    minor: minor.map((v) => paramToPosition(param, v)),
  };
}

interface TickValues {
  major: number[];
  minor: number[];
}

const tolerance = 1e-6;

/** Leading digits with labels. The first list that fits is used. */
const labelledDigits = [[1, 2, 5], [1, 2], [1]];

function logTicks({ min, max }: NumberParam, maxLabels: number): TickValues {
  const ticks: { value: number; digit: number }[] = [];
  for (let decade = Math.floor(Math.log10(min)); decade <= Math.ceil(Math.log10(max)); decade++) {
    for (let digit = 1; digit <= 9; digit++) {
      const value = withDigits(digit * 10 ** decade, 6);
      if (value >= min * (1 - 1e-9) && value <= max * (1 + 1e-9)) ticks.push({ value, digit });
    }
  }
  const countOf = (digits: number[]) => ticks.filter(({ digit }) => digits.includes(digit)).length;
  const labelled = labelledDigits.find((digits) => countOf(digits) <= maxLabels) ?? labelledDigits[2];
  const pick = (major: boolean) =>
    ticks.filter(({ digit }) => labelled.includes(digit) === major).map(({ value }) => value);
  return { major: pick(true), minor: pick(false) };
}

function linearTicks({ min, max }: NumberParam, maxLabels: number): TickValues {
  const step = niceTickStep(min, max, maxLabels);
  const ticks: TickValues = { major: [], minor: [] };
  const half = step / 2;
  for (let i = Math.ceil((min - 1e-9) / half); i * half <= max + 1e-9; i++) {
    ticks[i % 2 === 0 ? 'major' : 'minor'].push(withDigits(i * half, 10));
  }
  return ticks;
}

/** The leading digits of tick steps, by preference. */
const stepDigits = [1, 2, 5, 2.5, 3, 1.5, 4, 6, 1.2, 8];

/**
 * Returns the roundest step with labels at both ends of the range, and at least four in total. If there is none, the
 * ends may lack a label.
 */
function niceTickStep(min: number, max: number, maxLabels: number): number {
  const decade = Math.floor(Math.log10(max - min));
  for (const digits of stepDigits) {
    for (const exponent of [decade - 1, decade]) {
      const step = digits * 10 ** exponent;
      const labels = (max - min) / step + 1;
      if (
        isWhole(min / step) &&
        isWhole(labels) &&
        labels > 4 - tolerance &&
        labels < maxLabels + tolerance
      ) {
        return step;
      }
    }
  }
  return roughTickStep(max - min, maxLabels - 1);
}

function roughTickStep(span: number, count: number): number {
  const minStep = span / Math.max(1, count);
  const power = 10 ** Math.floor(Math.log10(minStep));
  return power * [1, 2, 2.5, 5, 10].find((digits) => digits * power >= minStep - 1e-9)!;
}

function tickLabel({ unit }: NumberParam, value: number): string {
  return unit === 'Hz' && value >= 1000 ? `${withDigits(value / 1000, 3)}k` : String(withDigits(value, 4));
}

function isWhole(value: number): boolean {
  return Math.abs(value - Math.round(value)) < tolerance;
}

function withDigits(value: number, digits: number): number {
  return Number(value.toPrecision(digits)) + 0;
}
