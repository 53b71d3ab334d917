import { twoDigits } from '../../core/numbers';
import type { ExportFormatId } from './export-formats';
import { sanitizeFileName, uniqueFileName, withFormatExtension } from './export-names';

export interface RangeNaming {
  /** The names of the markers, or the prefix with a number. */
  readonly naming: 'name' | 'prefix';
  readonly prefix: string;
  readonly format: ExportFormatId;
}

/** Returns a unique file name for each range. `taken` contains existing names in lower case. */
export function rangeFileNames(
  ranges: readonly { readonly name: string }[],
  { naming, prefix, format }: RangeNaming,
  taken = new Set<string>(),
): string[] {
  return ranges.map(({ name }, index) => {
    const number = String(index + 1);
    const base = naming === 'prefix' ? `${prefix || 'Region'} ${twoDigits(number)}` : name;
    const safe = sanitizeFileName(base) || `Range ${number}`;
    return uniqueFileName(withFormatExtension(safe, format), taken);
  });
}
