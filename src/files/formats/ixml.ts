import type { MetadataRecord } from '../../audio/state';
import { latin1Bytes, latin1Text } from './text';

/**
 * Updates the time code in the iXML chunk of a field recorder to the file's time reference. Everything else stays the
 * same to the byte.
 */
export function updateIxml(
  ixml: Uint8Array<ArrayBuffer>,
  { bextTimeRef = '' }: MetadataRecord,
  sampleRate: number,
): Uint8Array<ArrayBuffer> {
  const text = latin1Text(ixml);
  const read = (name: string) => BigInt(new RegExp(`<${name}>\\s*(\\d+)\\s*</`).exec(text)?.[1] ?? 0);
  const [high, low] = ['HI', 'LO'].map((half) => `TIMESTAMP_SAMPLES_SINCE_MIDNIGHT_${half}`);
  if (!/^\d+$/.test(bextTimeRef) || (read(high) << 32n) + read(low) === BigInt(bextTimeRef)) return ixml;
  const samples = BigInt(bextTimeRef);
  const updates: [name: string, value: bigint | number][] = [
    [high, samples >> 32n],
    [low, samples & 0xffffffffn],
    ['TIMESTAMP_SAMPLE_RATE', sampleRate],
    ['FILE_SAMPLE_RATE', sampleRate],
  ];
  const replace = (result: string, [name, value]: (typeof updates)[number]) =>
    result.replace(new RegExp(`(<${name}>)[^<]*`), (_, tag) => tag + value);
  return latin1Bytes(updates.reduce(replace, text));
}
