import type { MetadataRecord } from './state';

/**
 * When a recording began, as its metadata tell it: in samples since midnight. For audio at another rate that number is
 * another one, and so it is for audio that begins some frames later or, with a negative number, earlier.
 */
export function moveTimeReference(
  meta: MetadataRecord,
  fromRate: number,
  toRate: number,
  later = 0,
): MetadataRecord {
  const { bextTimeRef } = meta;
  if (!/^\d+$/.test(bextTimeRef ?? '') || (fromRate === toRate && later === 0)) return meta;
  // Some programs count from long ago, in more samples than a number holds exactly.
  const [frames, from, to] = [later, fromRate, toRate].map((number) => BigInt(Math.round(number)));
  const moved = BigInt(bextTimeRef) + frames;
  // There is no time before midnight.
  const samples = moved < 0n ? 0n : moved;
  return { ...meta, bextTimeRef: String((samples * to + from / 2n) / from) };
}
