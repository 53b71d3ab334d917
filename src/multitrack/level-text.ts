import { roundTo } from '../core/numbers';
import { parseNumber } from '../core/ui/number-text';
import { silentVolume } from '../session/records';

/** "-6.0 dB" */
export function formatVolumeDb(db: number, decimals = 1): string {
  if (!(db > silentVolume)) return '-∞ dB';
  const rounded = roundTo(db, decimals);
  return `${rounded > 0 ? '+' : ''}${rounded.toFixed(decimals)} dB`;
}

/** "-6", for fields without a unit. */
export function formatDbShort(db: number): string {
  if (!(db > silentVolume)) return '-∞';
  const rounded = roundTo(db, 1);
  return `${rounded > 0 ? '+' : ''}${rounded}`;
}

/** "L12", "C" or "R3" */
export function formatPan(pan: number): string {
  const rounded = roundTo(pan, 0);
  return rounded === 0 ? 'C' : `${rounded < 0 ? 'L' : 'R'}${Math.abs(rounded)}`;
}

/** Parses "L12", "12 L", "C" or "-12". Returns NaN for invalid text. The field then keeps its value. */
export function parsePan(text: string): number {
  const typed = text.trim().toUpperCase();
  if (typed === 'C') return 0;
  const side = /[LR]/.exec(typed)?.[0];
  if (!side) return parseNumber(typed);
  const distance = Math.abs(parseNumber(typed.replace(/[A-Z\s]/g, '')));
  return side === 'L' ? -distance : distance;
}

/** Returns NaN for invalid text. The field then keeps its value. */
export function parseDb(text: string): number {
  const typed = text.trim().toLowerCase().replace(/db$/, '').trim();
  return ['-inf', '-∞', 'inf'].includes(typed) ? silentVolume : parseNumber(typed);
}
