import type { AudioDocument } from '../../audio/audio-document';
import { needsDownmix } from '../../audio/channels';
import type { Dither } from '../../audio/quantizer';
import type { AudioState } from '../../audio/state';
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

/** The purpose of an export. Only with `saveAs`, the file becomes the document's own. */
export type ExportMode = 'saveAs' | 'copy' | 'export' | 'selection' | 'download';

export interface ExportStart {
  readonly mode: ExportMode;
  /** The choices in the last export. */
  readonly last: ExportPrefs;
  readonly includeMeta: boolean;
  /** Whether this browser can write the format. */
  canEncode(format: ExportFormatId): boolean;
}

/** Returns the initial options of the export dialog. */
export function exportDialogDefaults(
  document: AudioDocument,
  { mode, last, includeMeta, canEncode }: ExportStart,
): { readonly name: string } & FittedOptions {
  const own = formatIdFromFileName(document.source.path ?? document.name);
  // Audio that exists nowhere else is never saved in a lossy format by default, even if one was used for the last
  // export.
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

/** Returns the options after a change of the format. The sample type is reset to that of the document. */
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

/** Adapts options to a format, with notes about what will be lost, such as markers or the centre channel of 5.1. */
export function fitDocument(
  { state, channelCount }: AudioDocument,
  formatId: ExportFormatId,
  wanted: Partial<ExportOptions>,
): FittedOptions {
  const { options, notes } = normalizeExportOptions(formatId, wanted);
  const lost = [droppedChannelsNote(channelCount, options), droppedMarkersNote(state, options)];
  return { options, notes: [...notes, ...lost.filter((note) => note !== false)] };
}

/**
 * Returns a note if an export as stereo drops channels, such as the speech in the centre of 5.1. False: nothing is
 * lost.
 */
export function droppedChannelsNote(channelCount: number, { channels }: ExportOptions): string | false {
  return (
    channels === 2 &&
    needsDownmix(channelCount, channels) &&
    `Only the first 2 of ${channelCount} channels are exported; Edit > Convert Sample Type mixes 5.1 into stereo.`
  );
}

/** Returns a note if the format can't store the markers. False: nothing is lost. */
export function droppedMarkersNote({ markers }: AudioState, { format }: ExportOptions): string | false {
  const target = getExportFormat(format)!;
  return (
    !target.markers &&
    markers.length > 0 &&
    `${formatName(target)} does not store markers; choose Wave PCM or AIFF to keep them.`
  );
}

/** Returns a note if peaks above full scale will clip, which only 32-bit float files avoid. Empty: no clipping. */
export function clippingNote(peak: number, { bitDepth }: ExportOptions): string {
  const reached = formatDb(gainToDb(peak));
  if (bitDepth === 32 || !reached.startsWith('+')) return '';
  return `Peaks reach ${reached}: what is above 0 dB is cut off.`;
}

function preferredDither(format: ExportFormatId, { dither }: ExportPrefs): Dither | undefined {
  return getExportFormat(format)?.defaultDither ?? dither;
}
