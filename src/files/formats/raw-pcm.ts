import { isRecord } from '../../core/setting-validators';
import { bytesPerSample, frameCount, type PcmLayout, type SampleEncoding } from './pcm-reader';

/** What a file without a header may hold. */
export const rawSampleTypes = [
  { id: 'u8', label: '8-bit unsigned integer' },
  { id: 's8', label: '8-bit signed integer' },
  { id: 's16', label: '16-bit integer' },
  { id: 's24', label: '24-bit integer' },
  { id: 's32', label: '32-bit integer' },
  { id: 'f32', label: '32-bit float' },
  { id: 'f64', label: '64-bit float' },
  { id: 'ulaw', label: 'μ-law (8-bit)' },
  { id: 'alaw', label: 'A-law (8-bit)' },
] as const satisfies readonly { id: SampleEncoding; label: string }[];

export type RawSampleType = (typeof rawSampleTypes)[number]['id'];

export const rawSampleRates: readonly number[] = [
  8000, 11025, 16000, 22050, 32000, 44100, 48000, 88200, 96000, 192000,
];

/** How to read a file without a header, as the user describes it. */
export interface RawFormat {
  readonly rate: number;
  readonly channels: number;
  readonly encoding: RawSampleType;
  readonly order: 'le' | 'be';
  /** The byte at which the samples start. */
  readonly offset: number;
}

const defaults: RawFormat = { rate: 44100, channels: 2, encoding: 's16', order: 'le', offset: 0 };

/** A format that can be read, from a stored setting or from what a form holds. */
export function fitRawFormat(given: unknown): RawFormat {
  const { rate, channels, encoding, order, offset } = { ...defaults, ...(isRecord(given) ? given : {}) };
  return {
    rate: rawSampleRates.includes(Number(rate)) ? Number(rate) : defaults.rate,
    channels: Math.min(8, Math.max(1, Math.round(Number(channels)) || 1)),
    encoding: rawSampleTypes.find(({ id }) => id === encoding)?.id ?? defaults.encoding,
    order: order === 'be' ? 'be' : 'le',
    offset: Math.max(0, Math.round(Number(offset)) || 0),
  };
}

/** The whole frames that a file of that size holds. */
export function rawFrameCount(fileBytes: number, { encoding, channels, offset }: RawFormat): number {
  return frameCount(fileBytes - offset, encoding, channels);
}

/** Whether the byte order makes a difference. */
export function hasByteOrder({ encoding }: RawFormat): boolean {
  return bytesPerSample(encoding) > 1;
}

/** The bit depth that a document made of such samples has. */
export function rawBitDepth({ encoding }: RawFormat): number {
  if (encoding.endsWith('law')) return 16;
  return Math.min(32, bytesPerSample(encoding) * 8);
}

/** Where the samples of a file of that size lie. */
export function rawLayout(fileBytes: number, format: RawFormat): PcmLayout {
  const { encoding, order, channels, offset } = format;
  const frames = rawFrameCount(fileBytes, format);
  return { encoding, littleEndian: order === 'le', channels, offset, frames };
}
