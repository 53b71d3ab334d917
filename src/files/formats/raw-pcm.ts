import { isRecord } from '../../core/setting-validators';
import { bytesPerSample, frameCount, type PcmLayout, type SampleEncoding } from './pcm-reader';

/** The sample types of files without a header. */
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

/** The format of a file without a header, as entered by the user. */
export interface RawFormat {
  readonly rate: number;
  readonly channels: number;
  readonly encoding: RawSampleType;
  readonly order: 'le' | 'be';
  /** The offset of the first sample in bytes. */
  readonly offset: number;
}

const defaults: RawFormat = { rate: 44100, channels: 2, encoding: 's16', order: 'le', offset: 0 };

/** Validates a format from a stored setting or a form. */
export function normalizeRawFormat(format: unknown): RawFormat {
  const { rate, channels, encoding, order, offset } = { ...defaults, ...(isRecord(format) ? format : {}) };
  return {
    rate: rawSampleRates.includes(Number(rate)) ? Number(rate) : defaults.rate,
    channels: Math.min(8, Math.max(1, Math.round(Number(channels)) || 1)),
    encoding: rawSampleTypes.find(({ id }) => id === encoding)?.id ?? defaults.encoding,
    order: order === 'be' ? 'be' : 'le',
    offset: Math.max(0, Math.round(Number(offset)) || 0),
  };
}

/** Returns the number of whole frames in a file. */
export function rawFrameCount(fileBytes: number, { encoding, channels, offset }: RawFormat): number {
  return frameCount(fileBytes - offset, encoding, channels);
}

/** Whether samples have more than one byte. */
export function hasByteOrder({ encoding }: RawFormat): boolean {
  return bytesPerSample(encoding) > 1;
}

/** Returns the bit depth of a document with these samples. */
export function rawBitDepth({ encoding }: RawFormat): number {
  if (encoding.endsWith('law')) return 16;
  return Math.min(32, bytesPerSample(encoding) * 8);
}

/** Returns the location and format of the samples in a file. */
export function rawLayout(fileBytes: number, format: RawFormat): PcmLayout {
  const { encoding, order, channels, offset } = format;
  const frames = rawFrameCount(fileBytes, format);
  return { encoding, littleEndian: order === 'le', channels, offset, frames };
}
