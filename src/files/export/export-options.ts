import type { AudioDocument } from '../../audio/audio-document';
import { type Dither, ditherChoices } from '../../audio/quantizer';
import { sourceBitDepth } from '../../audio/sample-type-choices';
import {
  type ExportFormat,
  type ExportFormatId,
  exportFormats,
  type FormatSettings,
  formatName,
  getExportFormat,
} from './export-formats';

/** The format and content of an encoded file. */
export interface ExportOptions {
  readonly format: ExportFormatId;
  readonly sampleRate: number;
  readonly channels: number;
  /** 32: float. Absent: lossy. */
  readonly bitDepth?: number;
  readonly dither: Dither;
  readonly settings: FormatSettings;
  readonly markers: boolean;
  readonly meta: boolean;
}

/** The rate, channels and bit depth of a document or a file. */
export interface SampleType {
  readonly sampleRate: number;
  readonly channels: number;
  readonly bitDepth?: number;
}

/** Options that are valid for a format, with notes for the user about changes. */
export interface FittedOptions {
  readonly options: ExportOptions;
  readonly notes: readonly string[];
}

/** Returns the nearest value. If two are equally near, the larger one. */
export function nearestValue(values: readonly number[], target: number): number {
  return values.reduce((best, value) => {
    const closer = Math.abs(value - target) - Math.abs(best - target);
    return closer < 0 || (closer === 0 && value > best) ? value : best;
  });
}

/** Adapts options, which may come from unvalidated settings, to the capabilities of a format. */
export function normalizeExportOptions(formatId: unknown, wanted: Partial<ExportOptions>): FittedOptions {
  const format = getExportFormat(formatId) ?? exportFormats[0];
  const notes: string[] = [];
  const sampleRate = fitSampleRate(format, wanted.sampleRate, notes);
  const channels = fitChannels(format, wanted.channels, notes);
  const bitDepth = fitBitDepth(format, wanted.bitDepth, notes);
  const options: ExportOptions = {
    format: format.id,
    sampleRate,
    channels,
    ...(bitDepth && { bitDepth }),
    dither: ditherChoices.find(({ id }) => id === wanted.dither)?.id ?? format.defaultDither ?? 'triangular',
    settings: fitSettings(format, sampleRate, wanted.settings),
    markers: wanted.markers !== false,
    meta: wanted.meta !== false,
  };
  return { options, notes };
}

function fitSampleRate(format: ExportFormat, wanted: unknown, notes: string[]): number {
  const { rates, maxRate = Number.POSITIVE_INFINITY } = format;
  const rate = Math.round(Number(wanted)) || 48000;
  if (!rates || rates.includes(rate)) return Math.min(maxRate, rate);
  const nearest = nearestValue(rates, rate);
  const supported = rates.length === 1 ? `only ${nearest} Hz` : 'a limited set of sample rates';
  notes.push(`${formatName(format)} supports ${supported}; the audio will be converted to ${nearest} Hz.`);
  return nearest;
}

function fitChannels(format: ExportFormat, wanted: unknown, notes: string[]): number {
  const { maxChannels } = format;
  const channels = Math.round(Number(wanted)) || 1;
  if (channels > maxChannels) {
    notes.push(`${formatName(format)} stores at most ${maxChannels} channels; extra channels are left out.`);
  }
  return Math.min(maxChannels, Math.max(1, channels));
}

function fitBitDepth(format: ExportFormat, wanted: unknown, notes: string[]): number | undefined {
  const { bitDepths } = format;
  const bitDepth = Number(wanted) || 16;
  if (!bitDepths || bitDepths.includes(bitDepth)) return bitDepths && bitDepth;
  const fitted = bitDepth === 32 ? Math.max(...bitDepths) : nearestValue(bitDepths, bitDepth);
  const unsupported = bitDepth === 32 ? '32-bit float' : `${bitDepth}-bit`;
  notes.push(`${formatName(format)} does not store ${unsupported} audio; ${fitted}-bit will be used.`);
  return fitted;
}

/** Validates the settings of a format for a sample rate. */
export function fitSettings(
  format: ExportFormat,
  sampleRate: number,
  wanted: Partial<FormatSettings> = {},
): FormatSettings {
  const fitted = format.settings.map((setting) => {
    const allowed = setting.options(sampleRate).map(([value]) => value);
    const value = wanted[setting.id];
    if (value !== undefined && allowed.includes(value)) return [setting.id, value];
    if (allowed.includes(setting.default)) return [setting.id, setting.default];
    return [setting.id, nearestValue(allowed, Number(value) || setting.default)];
  });
  return Object.fromEntries(fitted);
}

/** Returns the options for the best quality that a format supports for this sample type. */
export function defaultExportOptions(source: SampleType, formatId: ExportFormatId = 'wav'): ExportOptions {
  return normalizeExportOptions(formatId, { bitDepth: 32, ...source }).options;
}

export function documentSampleType(document: AudioDocument): Required<SampleType> {
  const { sampleRate, channelCount: channels } = document;
  return { sampleRate, channels, bitDepth: sourceBitDepth(document) };
}

/** Whether samples are quantized, so that dither matters. */
export function needsDither({ format, bitDepth = 16 }: Pick<ExportOptions, 'format' | 'bitDepth'>): boolean {
  return format === 'mp3' || (Boolean(getExportFormat(format)?.bitDepths) && bitDepth < 32);
}

/** Estimates the file size in bytes. */
export function estimateExportSize(
  { format, sampleRate, channels, bitDepth = 16, settings }: ExportOptions,
  sourceFrames: number,
  sourceRate = sampleRate,
): number {
  const frames = Math.round((sourceFrames * sampleRate) / sourceRate);
  const pcmBytes = (frames * channels * bitDepth) / 8;
  if (format === 'wav' || format === 'aiff') return 44 + pcmBytes;
  if (format === 'flac') return Math.round(8300 + pcmBytes * 0.58);
  const containerOverhead = format === 'mp3' ? 1 : 1.015;
  return Math.round((frames / sampleRate) * (settings.bitrate ?? 128) * 125 * containerOverhead + 600);
}
