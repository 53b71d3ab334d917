import type { AudioDocument } from '../../audio/audio-document';
import { needsDownmix } from '../../audio/channels';
import type { Dither } from '../../audio/quantizer';
import { formatDb, gainToDb } from '../../core/decibels';
import { fileOptions } from './document-options';
import { type ExportFormatId, formatIdFromFileName, formatName, getExportFormat } from './export-formats';
import { stripAudioExtension, withFormatExtension } from './export-names';
import {
  documentSampleType,
  type ExportOptions,
  type FittedOptions,
  normalizeExportOptions,
} from './export-options';
import type { ExportPrefs } from './export-prefs';

/** Why a file is written. Only `saveAs` makes it the document's own. */
export type ExportMode = 'saveAs' | 'copy' | 'export' | 'selection' | 'download';

export interface ExportStart {
  readonly mode: ExportMode;
  /** The choices made last time. */
  readonly last: ExportPrefs;
  readonly includeMeta: boolean;
  /** Whether this browser can write the format. */
  canEncode(format: ExportFormatId): boolean;
}

/** What the dialog begins with. */
export function exportDialogDefaults(
  document: AudioDocument,
  { mode, last, includeMeta, canEncode }: ExportStart,
): { readonly name: string } & FittedOptions {
  const own = formatIdFromFileName(document.source.path ?? document.name);
  // What is nowhere else is not offered in a format that loses sound, whatever was exported last.
  const lossless = getExportFormat(last.format)?.bitDepths && last.format;
  const candidates = mode === 'saveAs' ? [own, lossless] : [last.format, own];
  const format = candidates.find((id) => id && canEncode(id)) ?? 'wav';
  const name = mode === 'selection' ? `${stripAudioExtension(document.name)} Selection` : document.name;
  const settings = mode === 'saveAs' ? fileOptions(document, format)?.settings : undefined;
  return {
    name: withFormatExtension(name, format),
    ...fitDocument(document, format, {
      ...documentSampleType(document),
      dither: preferredDither(format, last),
      settings: { ...last.settings[format], ...settings },
      markers: includeMeta,
      meta: includeMeta,
    }),
  };
}

/** The same audio in another format: what had been chosen about its sample type starts anew. */
export function changeFormat(
  document: AudioDocument,
  { bitDepth, markers, meta }: ExportOptions,
  format: ExportFormatId,
  last: ExportPrefs,
): FittedOptions {
  const own = documentSampleType(document);
  return fitDocument(document, format, {
    ...own,
    bitDepth: bitDepth ?? own.bitDepth,
    dither: preferredDither(format, last),
    settings: last.settings[format],
    markers,
    meta,
  });
}

/** Fits options to a format, with notes on what gets lost: markers, or the centre channel of 5.1. */
export function fitDocument(
  { state, channelCount }: AudioDocument,
  formatId: ExportFormatId,
  wanted: Partial<ExportOptions>,
): FittedOptions {
  const { options, notes } = normalizeExportOptions(formatId, wanted);
  const format = getExportFormat(formatId)!;
  const markersNote =
    !format.markers &&
    state.markers.length > 0 &&
    `${formatName(format)} does not store markers; choose Wave PCM or AIFF to keep them.`;
  const lost = [frontPairNote(channelCount, options), markersNote].filter((note) => note !== false);
  return { options, notes: [...notes, ...lost] };
}

/** Exported as stereo, 5.1 is its front pair, without the speech in the centre. False where nothing of the kind is lost. */
export function frontPairNote(channelCount: number, { channels }: ExportOptions): string | false {
  return (
    channels === 2 &&
    needsDownmix(channelCount, channels) &&
    `Only the first 2 of ${channelCount} channels are exported; Edit > Convert Sample Type mixes 5.1 into stereo.`
  );
}

/** Only 32-bit files have room above full scale. Empty where nothing is lost. */
export function cutPeaksNote(peak: number, { bitDepth }: ExportOptions): string {
  const reached = formatDb(gainToDb(peak));
  if (bitDepth === 32 || !reached.startsWith('+')) return '';
  return `Peaks reach ${reached}: what is above 0 dB is cut off.`;
}

function preferredDither(format: ExportFormatId, { dither }: ExportPrefs): Dither | undefined {
  return getExportFormat(format)?.defaultDither ?? dither;
}
