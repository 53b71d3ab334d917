import type { Dither } from '../audio/quantizer';
import type { ConversionTarget } from '../audio/sample-type';
import { isRecord } from '../core/setting-validators';

/** A named sample type. Missing properties keep the values of the document. */
export interface SampleTypePreset extends Partial<ConversionTarget> {
  name: string;
  dither?: Dither;
  quality?: number;
  filter?: boolean;
}

export const builtInPresets: readonly SampleTypePreset[] = [
  { name: '(Default)' },
  { name: 'CD: 44100 Hz Stereo 16-bit', rate: 44100, channels: 2, bits: 16 },
  { name: 'Video: 48000 Hz Stereo 24-bit', rate: 48000, channels: 2, bits: 24 },
  { name: 'Podcast: 44100 Hz Mono 16-bit', rate: 44100, channels: 1, bits: 16 },
  { name: 'Speech: 16000 Hz Mono 16-bit', rate: 16000, channels: 1, bits: 16 },
  { name: 'Telephone: 8000 Hz Mono 8-bit', rate: 8000, channels: 1, bits: 8 },
  { name: 'Studio: 96000 Hz Stereo 32-bit Float', rate: 96000, channels: 2, bits: 32 },
];

/** Returns the valid presets among stored ones. */
export function readPresets(stored: unknown): SampleTypePreset[] {
  if (!Array.isArray(stored)) return [];
  return stored.filter(
    (preset): preset is SampleTypePreset =>
      isRecord(preset) &&
      typeof preset.name === 'string' &&
      [preset.rate, preset.channels, preset.bits].every((value) => typeof value === 'number'),
  );
}

export function findPreset(
  presets: readonly SampleTypePreset[],
  target: ConversionTarget,
  source: ConversionTarget,
): SampleTypePreset | undefined {
  const keys = ['rate', 'channels', 'bits'] as const;
  return presets.find((preset) => keys.every((key) => (preset[key] ?? source[key]) === target[key]));
}
