import { displayPath } from '../../core/storage-place';
import type { BatchExportSettings } from '../../files/export/batch-settings';
import { exportFormats, formatName, getExportFormat } from '../../files/export/export-formats';
import { fitSettings } from '../../files/export/export-options';
import { appFolderName } from '../../files/sdk';

/** Describes the format and the destination, such as "Wave PCM, 24-bit, source rate; to ~/Quavelle". */
export function batchExportText(settings: BatchExportSettings): string {
  return `${batchExportSummary(settings)}; ${exportDestinationText(settings)}`;
}

export function batchExportSummary(settings: BatchExportSettings): string {
  const { format: id, bitDepth, sampleRate, channels } = settings;
  const format = getExportFormat(id) ?? exportFormats[0];
  const fitted = fitSettings(format, sampleRate === 'source' ? 48_000 : sampleRate, settings.settings);
  return [
    formatName(format),
    format.bitDepths && (bitDepth === 32 ? '32-bit float' : `${bitDepth}-bit`),
    ...format.settings.map((setting) => {
      const value = fitted[setting.id];
      return setting.unit ? `${value} ${setting.unit}` : `${setting.label.toLowerCase()} ${value}`;
    }),
    sampleRate === 'source' ? 'source rate' : `${sampleRate} Hz`,
    channels !== 'source' && (channels === 1 ? 'mono' : 'stereo'),
  ]
    .filter(Boolean)
    .join(', ');
}

export function exportDestinationText({ location, dir }: BatchExportSettings): string {
  if (location !== 'ombrix') return 'downloaded (several files as one ZIP)';
  return `to ${displayPath(dir ?? `~/${appFolderName}`)}`;
}
