import { type Dither, ditherChoices } from '../../audio/quantizer';
import type { Prefs } from '../../core/prefs';
import { isRecord } from '../../core/setting-validators';
import { type ExportFormatId, type FormatSettings, getExportFormat } from './export-formats';
import type { ExportOptions } from './export-options';

/** The choices in the last export, which are the defaults of the next one. */
export interface ExportPrefs {
  readonly format?: ExportFormatId;
  readonly dither?: Dither;
  /** By format. */
  readonly settings: Readonly<Record<string, FormatSettings>>;
}

export function readExportPrefs(prefs: Prefs): ExportPrefs {
  const stored = prefs.get('exportPrefs');
  if (!isRecord(stored)) return { settings: {} };
  const settings = isRecord(stored.settings) ? Object.entries(stored.settings).filter(isSetting) : [];
  return {
    format: getExportFormat(stored.format)?.id,
    dither: ditherChoices.find(({ id }) => id === stored.dither)?.id,
    settings: Object.fromEntries(settings),
  };
}

function isSetting(entry: [string, unknown]): entry is [string, FormatSettings] {
  return isRecord(entry[1]);
}

export function rememberExport(prefs: Prefs, { format, dither, settings, meta }: ExportOptions): void {
  const last = readExportPrefs(prefs);
  prefs.set('exportPrefs', {
    format,
    // Formats with their own default dither don't change the choice for others.
    dither: getExportFormat(format)?.defaultDither ? last.dither : dither,
    includeMeta: meta,
    settings: { ...last.settings, [format]: settings },
  });
}
