import type { MetadataRecord } from './state';

/**
 * Adapts the time reference in the metadata of a recording, which is its start in samples since midnight, to another
 * sample rate and to a start that is `later` frames later.
 */
export function moveTimeReference(
  meta: MetadataRecord,
  fromRate: number,
  toRate: number,
  later = 0,
): MetadataRecord {
  const { bextTimeRef } = meta;
  if (!/^\d+$/.test(bextTimeRef ?? '') || (fromRate === toRate && later === 0)) return meta;
  // Some programs write values beyond the safe integers.
  const [frames, from, to] = [later, fromRate, toRate].map((number) => BigInt(Math.round(number)));
  const moved = BigInt(bextTimeRef) + frames;
  const samples = moved < 0n ? 0n : moved;
  return { ...meta, bextTimeRef: String((samples * to + from / 2n) / from) };
}
