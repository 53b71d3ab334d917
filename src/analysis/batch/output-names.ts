import type { BatchExportSettings } from '../../files/export/batch-settings';
import { exportFormats, getExportFormat } from '../../files/export/export-formats';
import { sanitizeFileName, stripAudioExtension, uniqueFileName } from '../../files/export/export-names';

/** Returns the name of an exported file. Only extensions of audio files are removed: "Ep.1.wav" becomes "Ep.1". */
export function outputBaseName(
  name: string,
  { prefix, suffix, format }: Pick<BatchExportSettings, 'prefix' | 'suffix' | 'format'>,
): string {
  const { ext } = getExportFormat(format) ?? exportFormats[0];
  const stem = sanitizeFileName(prefix + stripAudioExtension(name || 'Untitled') + suffix);
  return `${stem || 'Untitled'}.${ext}`;
}

/** Returns the names of all exported files, in the order of the items. They are unique, ignoring case. */
export function batchOutputNames(
  items: readonly { readonly name: string }[],
  settings: Pick<BatchExportSettings, 'prefix' | 'suffix' | 'format'>,
): string[] {
  const taken = new Set<string>();
  return items.map(({ name }) => uniqueFileName(outputBaseName(name, settings), taken));
}
