import { buildSelect } from '../../core/ui/form';
import { type ExportFormatId, exportFormats } from './export-formats';

/** The choice of an export format. Those that this browser cannot write say so. */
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
