import { roundTo } from '../core/numbers';
import { parseClock, parseQuantity } from '../core/ui/number-text';
import type { EffectParam, NumberParam } from './params';
import { stepDecimals } from './values';

/** Formats a value with its unit. */
export function formatParam(param: EffectParam, value: unknown): string {
  if (param.type === 'bool') return value ? 'On' : 'Off';
  if (param.type === 'text') return String(value ?? '');
  if (param.type === 'choice') {
    return param.options.find((option) => option.value === value)?.label ?? String(value);
  }
  if (param.type !== 'number') return `${(value as readonly unknown[]).length} points`;

  const number = Number(value);
  if (!Number.isFinite(number)) return number === Number.NEGATIVE_INFINITY ? '-inf' : String(value);
  const { unit, step } = param;
  if (unit === 'Hz' && Math.abs(number) >= 1000) {
    return `${roundTo(number / 1000, Math.abs(number) >= 10_000 ? 1 : 2)} kHz`;
  }
  if (unit === 'ms' && Math.abs(number) >= 1000) return `${(number / 1000).toFixed(2)} s`;
  const decimals = stepDecimals(step);
  const text = roundTo(number, decimals).toFixed(decimals);
  return unit === ':1' || unit === '' ? text + unit : `${text} ${unit}`;
}

/** Formats a value and its unit separately: "-20.0" and "dB". */
export function splitValueUnit(param: EffectParam, value: unknown): [number: string, unit: string] {
  const text = formatParam(param, value);
  const parts = param.type === 'number' && /^(-?(?:[\d.]+|inf))\s*(.*)$/.exec(text);
  return parts ? [parts[1], parts[2]] : [text, ''];
}

/** The factors of other units that users can type, by the parameter's own unit. */
const typedUnits: Readonly<Record<string, Readonly<Record<string, number>>>> = {
  Hz: { k: 1000, khz: 1000 },
  ms: { s: 1000 },
  s: { ms: 0.001 },
  µs: { ms: 1000, s: 1_000_000 },
};

/** Units of time, for which users can also type "1:30". */
const unitsPerSecond: Readonly<Record<string, number>> = { s: 1, ms: 1000 };

/** Parses typed text to a number in the parameter's unit, without clamping it. NaN: no number. */
export function parseParam(param: EffectParam, text: string): number {
  const { min = Number.NEGATIVE_INFINITY, unit = '' } = param as { min?: number; unit?: string };
  if (unitsPerSecond[unit] && /[:：]/.test(text)) return parseClock(text) * unitsPerSecond[unit];
  const [value, rest] = parseQuantity(text.toLowerCase());
  if (rest === '-inf' || rest === '-infinity') return min;
  const [typedUnit] = /^[a-z%:]*/.exec(rest)!;
  return value * (typedUnits[unit]?.[typedUnit] ?? 1);
}

/**
 * Parses text that replaces a shown value. If the number is below the range in the parameter's own unit, it has the
 * shown one: "1.5" typed over "2.00 s" means seconds, also if the parameter is in milliseconds.
 */
export function parseInShownUnit(param: NumberParam, shown: number, text: string): number {
  const value = parseParam(param, text);
  const [, unit] = splitValueUnit(param, shown);
  const asShown = parseParam(param, `${text} ${unit}`);
  return value < param.min && asShown >= param.min && asShown <= param.max ? asShown : value;
}
