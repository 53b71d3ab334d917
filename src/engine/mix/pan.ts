import { gainToDb } from '../../core/decibels';
import type { PanLaw } from './graph';

const halfPowerDb = gainToDb(Math.SQRT1_2);

/**
 * The exponent of the pan law: the sine and cosine of the pan are raised to it, so that the centre has exactly the
 * wanted level. 0 stands for the balance law, which does not attenuate the centre.
 */
export function panExponent(law?: PanLaw): number {
  if (law?.mode !== 'equalPower') return 0;
  const centerDb = Number.isFinite(law.centerDb) ? law.centerDb : -3;
  return Math.min(-0.5, Math.max(-12, centerDb)) / halfPowerDb;
}

/** The left side's gain at a pan from -1 to 1. The right side's is that of the opposite pan. */
export function panGain(pan: number, exponent: number): number {
  const clamped = Math.min(1, Math.max(-1, pan));
  if (exponent === 0) return clamped > 0 ? 1 - clamped : 1;
  return Math.max(0, Math.cos(((clamped + 1) * Math.PI) / 4)) ** exponent;
}
