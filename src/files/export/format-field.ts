import { buildSelect } from '../../core/ui/form';
import { type ExportFormat, type ExportFormatId, exportFormats, type FormatSettings } from './export-formats';
import { fitSettings } from './export-options';

/** A select for the export format. Formats that this browser can't write are disabled. */
export function buildFormatSelect(
  writable: ReadonlySet<ExportFormatId>,
  selected: ExportFormatId,
): HTMLSelectElement {
  const select = buildSelect(
    exportFormats.map(({ id, label }) => [
      id,
      writable.has(id) ? label : `${label} (not supported by this browser)`,
    ]),
    writable.has(selected) ? selected : 'wav',
  );
  for (const option of select.options) option.disabled = !writable.has(option.value as ExportFormatId);
  return select;
}

/** A label and a select for each setting of a format, with the values that are valid for the sample rate. */
export function buildSettingFields(
  format: ExportFormat,
  sampleRate: number,
  wanted: FormatSettings,
  change: (settings: FormatSettings) => void,
): (Element | string)[] {
  let settings = wanted;
  const fitted = fitSettings(format, sampleRate, wanted);
  return format.settings.flatMap(({ id, label, options }) => {
    const select = buildSelect(options(sampleRate), fitted[id]);
    select.ariaLabel = `${label}:`;
    select.addEventListener('change', () => {
      settings = { ...settings, [id]: Number(select.value) };
      change(settings);
    });
    return [`${label}:`, select];
  });
}
