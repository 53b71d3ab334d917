import type { Dither } from '../../audio/quantizer';
import { isRecord } from '../../core/prefs';
import type { ExportFormatId, FormatSettings } from './export-formats';
import { type ExportOptions, normalizeExportOptions, type SampleType } from './export-options';

/** How many files at once are written. "source" leaves each as it is. */
export interface BatchExportSettings {
  readonly format: ExportFormatId;
  readonly sampleRate: number | 'source';
  readonly channels: number | 'source';
  readonly bitDepth: number;
  readonly dither: Dither;
  readonly settings: FormatSettings;
  readonly location: 'ombrix' | 'download';
  /** A folder of the storage; null for the program's own. */
  readonly dir: string | null;
}

const defaults: BatchExportSettings = {
  format: 'wav',
  sampleRate: 'source',
  channels: 'source',
  bitDepth: 24,
  dither: 'triangular',
  settings: {},
  location: 'download',
  dir: null,
};

/** The stored settings over the defaults. Their values are only fitted by `buildEncodeOptions`. */
export function normalizeBatchExportSettings(stored: unknown): BatchExportSettings {
  if (!isRecord(stored)) return defaults;
  return {
    ...defaults,
    ...stored,
    settings: isRecord(stored.settings) ? { ...stored.settings } : {},
    dir: typeof stored.dir === 'string' ? stored.dir : null,
  };
}

/** The settings for one piece of audio. */
export function buildEncodeOptions(
  { sampleRate, channels, bitDepth, dither, settings, format }: BatchExportSettings,
  source: SampleType,
): ExportOptions {
  return normalizeExportOptions(format, {
    sampleRate: sampleRate === 'source' ? source.sampleRate : sampleRate,
    channels: channels === 'source' ? source.channels : channels,
    bitDepth,
    dither,
    settings,
  }).options;
}
