import type { AudioDocument } from '../../audio/audio-document';
import { isRecord } from '../../core/setting-validators';
import type { ExportFormatId } from './export-formats';
import { documentSampleType, type ExportOptions, type SampleType } from './export-options';

/** How a document's own file was written, and what the document was like then. */
interface FileOptions extends ExportOptions {
  readonly madeFrom?: Required<SampleType>;
}

export function rememberFileOptions(document: AudioDocument, options: ExportOptions): void {
  const remembered: FileOptions = { ...options, madeFrom: documentSampleType(document) };
  document.info.exportOptions = remembered;
}

/** The options of the document's file, where it has that format. */
export function fileOptions({ info }: AudioDocument, format: ExportFormatId): FileOptions | null {
  const { exportOptions } = info;
  return isRecord(exportOptions) && exportOptions.format === format
    ? (exportOptions as unknown as FileOptions)
    : null;
}

/**
 * What Save asks for: the file as it was written last, but with the rate, channels and bit depth to which the
 * document has been converted since. The format may not be able to hold all of it.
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
