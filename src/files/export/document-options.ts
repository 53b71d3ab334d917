import type { AudioDocument } from '../../audio/audio-document';
import { isRecord } from '../../core/setting-validators';
import type { ExportFormatId } from './export-formats';
import { documentSampleType, type ExportOptions, type SampleType } from './export-options';

/** The options with which a document's own file was written, and the sample type of the document at that time. */
interface FileOptions extends ExportOptions {
  readonly madeFrom?: Required<SampleType>;
}

export function rememberFileOptions(document: AudioDocument, options: ExportOptions): void {
  const remembered: FileOptions = { ...options, madeFrom: documentSampleType(document) };
  document.info.exportOptions = remembered;
}

/** Returns the options of the document's own file if it has this format. */
export function fileOptions({ info }: AudioDocument, format: ExportFormatId): FileOptions | null {
  const { exportOptions } = info;
  return isRecord(exportOptions) && exportOptions.format === format
    ? (exportOptions as unknown as FileOptions)
    : null;
}

/**
 * Returns the options for Save: those of the last save, but with the sample rate, channels and bit depth to which the
 * document has been converted since. The format may not support them.
 */
export function documentExportOptions(
  document: AudioDocument,
  format: ExportFormatId,
): Partial<ExportOptions> & Required<SampleType> {
  const now = documentSampleType(document);
  const last = fileOptions(document, format);
  if (!last) return now;
  const { madeFrom = now, ...options } = last;
  const pick = (fact: keyof SampleType) => (madeFrom[fact] === now[fact] && options[fact]) || now[fact];
  return {
    ...options,
    sampleRate: pick('sampleRate'),
    channels: pick('channels'),
    bitDepth: pick('bitDepth'),
  };
}
