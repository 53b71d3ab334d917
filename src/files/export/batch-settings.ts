import type { Dither } from '../../audio/quantizer';
import { checkSampleRate } from '../../audio/sample-rates';
import { isRecord } from '../../core/setting-validators';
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
  /** Stand before and after each file's name. */
  readonly prefix: string;
  readonly suffix: string;
  readonly location: 'ombrix' | 'download';
  /** A folder of the storage; null for the program's own. */
  readonly dir: string | null;
  /** What happens where the folder has a file of that name. */
  readonly collision: 'rename' | 'overwrite';
  /** The id of the favorite that Batch Process applies; empty for none. */
  readonly favorite: string;
}

export const batchExportDefaults: BatchExportSettings = {
  format: 'wav',
  sampleRate: 'source',
  channels: 'source',
  bitDepth: 24,
  dither: 'triangular',
  settings: {},
  prefix: '',
  suffix: '',
  location: 'download',
  dir: null,
  collision: 'rename',
  favorite: '',
};

/**
 * The stored settings over the defaults. What no file can have counts as not set; `buildEncodeOptions` fits the rest to the
 * format.
 */
export function normalizeBatchExportSettings(stored: unknown): BatchExportSettings {
  if (!isRecord(stored)) return batchExportDefaults;
  const text = (value: unknown) => (typeof value === 'string' ? value : '');
  return {
    ...batchExportDefaults,
    ...stored,
    sampleRate: checkSampleRate(Number(stored.sampleRate)) ? 'source' : Number(stored.sampleRate),
    channels: stored.channels === 1 || stored.channels === 2 ? stored.channels : 'source',
    settings: isRecord(stored.settings) ? { ...stored.settings } : {},
    prefix: text(stored.prefix),
    suffix: text(stored.suffix),
    dir: text(stored.dir) || null,
    favorite: text(stored.favorite),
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
