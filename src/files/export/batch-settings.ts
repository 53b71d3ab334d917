import type { Dither } from '../../audio/quantizer';
import { checkSampleRate } from '../../audio/sample-rates';
import { isRecord } from '../../core/setting-validators';
import type { ExportFormatId, FormatSettings } from './export-formats';
import { type ExportOptions, normalizeExportOptions, type SampleType } from './export-options';

/** The export settings for batches of files. "source" keeps the property of each file. */
export interface BatchExportSettings {
  readonly format: ExportFormatId;
  readonly sampleRate: number | 'source';
  readonly channels: number | 'source';
  readonly bitDepth: number;
  readonly dither: Dither;
  readonly settings: FormatSettings;
  /** Added before and after each file name. */
  readonly prefix: string;
  readonly suffix: string;
  readonly location: 'ombrix' | 'download';
  /** A folder in the storage. Null: the program's own folder. */
  readonly dir: string | null;
  /** The action for a file whose name already exists in the folder. */
  readonly collision: 'rename' | 'overwrite';
  /** The id of the favorite that Batch Process applies. Empty: none. */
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
 * Merges stored settings with the defaults, and drops invalid values. `buildEncodeOptions` then adapts them to the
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

/** Returns the export options for one file of a batch. */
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
