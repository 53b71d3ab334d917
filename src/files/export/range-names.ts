import { twoDigits } from '../../core/numbers';
import type { ExportFormatId } from './export-formats';
import { sanitizeFileName, uniqueFileName, withFormatExtension } from './export-names';

export interface RangeNaming {
  /** The names of the markers, or the prefix with a number. */
  readonly naming: 'name' | 'prefix';
  readonly prefix: string;
  readonly format: ExportFormatId;
}

/**
 * Returns a unique file name for each range. `number` is its position among all ranges of the document, so that a range
 * gets the same name if it is exported again on its own. `taken` contains existing names in lower case.
 */
export function rangeFileNames(
  ranges: readonly { readonly name: string; readonly number: number }[],
  { naming, prefix, format }: RangeNaming,
  taken = new Set<string>(),
): string[] {
  return ranges.map(({ name, number }) => {
    const base = naming === 'prefix' ? `${prefix || 'Region'} ${twoDigits(number)}` : name;
    const safe = sanitizeFileName(base) || `Range ${number}`;
    return uniqueFileName(withFormatExtension(safe, format), taken);
  });
}
