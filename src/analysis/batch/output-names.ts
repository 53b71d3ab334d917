import type { BatchExportSettings } from '../../files/export/batch-settings';
import { exportFormats, getExportFormat } from '../../files/export/export-formats';
import { sanitizeFileName, stripAudioExtension, uniqueFileName } from '../../files/export/export-names';

/** What the file made of a source is called. Of "Ep.1.wav" only the ending of an audio file goes. */
export function outputBaseName(
  name: string,
  { prefix, suffix, format }: Pick<BatchExportSettings, 'prefix' | 'suffix' | 'format'>,
): string {
  const { ext } = getExportFormat(format) ?? exportFormats[0];
  const stem = sanitizeFileName(prefix + stripAudioExtension(name || 'Untitled') + suffix);
  return `${stem || 'Untitled'}.${ext}`;
}

/** A name for each item's file, in their order. No two are the same, whatever their case. */
export function batchOutputNames(
  items: readonly { readonly name: string }[],
  settings: Pick<BatchExportSettings, 'prefix' | 'suffix' | 'format'>,
): string[] {
  const taken = new Set<string>();
  return items.map(({ name }) => uniqueFileName(outputBaseName(name, settings), taken));
}
