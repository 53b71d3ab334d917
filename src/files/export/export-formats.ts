import type { Dither } from '../../audio/quantizer';
import { fileExtension } from '../../core/file-names';
import { metadataFields } from '../formats/metadata';
import { mp4Atoms } from '../formats/mp4-atoms';

export type ExportFormatId = 'wav' | 'aiff' | 'flac' | 'mp3' | 'opus' | 'm4a';

/** The settings of a format: its compression level, or its bit rate in kbit/s. */
export interface FormatSettings {
  readonly level?: number;
  readonly bitrate?: number;
}

/** A setting of a format in addition to the sample type. */
export interface FormatSetting {
  readonly id: keyof FormatSettings;
  readonly label: string;
  readonly default: number;
  readonly unit?: string;
  /** Returns the choices for a sample rate. */
  options(sampleRate: number): readonly (readonly [value: number, label: string])[];
}

/** The capabilities of a file format. */
export interface ExportFormat {
  readonly id: ExportFormatId;
  readonly label: string;
  /** The extension of new files. */
  readonly ext: string;
  /** All extensions of this format. */
  readonly exts: readonly string[];
  readonly mime: string;
  /** 32: float. Absent: lossy. */
  readonly bitDepths?: readonly number[];
  /** Absent: any rate up to `maxRate`. */
  readonly rates?: readonly number[];
  readonly maxRate?: number;
  readonly maxChannels: number;
  /** Whether files keep markers. */
  readonly markers?: boolean;
  /** Metadata fields that the format can't store. */
  readonly unsupportedFields?: readonly string[];
  readonly defaultDither?: Dither;
  /** Whether the browser encodes it. Not all browsers support that. */
  readonly platform?: boolean;
  readonly settings: readonly FormatSetting[];
}

export const mp3SampleRates: readonly number[] = [
  32000, 44100, 48000, 16000, 22050, 24000, 8000, 11025, 12000,
];

const mp3Bitrates = [32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320];

/** Lower sample rates have lower maximum bit rates. */
export function mp3BitrateChoices(sampleRate: number): readonly number[] {
  const highest = sampleRate >= 32000 ? 320 : sampleRate >= 16000 ? 160 : 64;
  return mp3Bitrates.filter((bitrate) => bitrate <= highest);
}

function bitrateSetting(
  label: string,
  standard: number,
  choices: (sampleRate: number) => readonly number[],
): FormatSetting {
  const options = (sampleRate: number) =>
    choices(sampleRate).map((bitrate) => [bitrate, `${bitrate} kbps`] as const);
  return { id: 'bitrate', label, default: standard, unit: 'kbps', options };
}

const levelSetting: FormatSetting = {
  id: 'level',
  label: 'Compression Level',
  default: 5,
  options: () =>
    ['0 (Fastest)', '1', '2', '3', '4', '5 (Default)', '6', '7', '8 (Smallest)'].map(
      (label, level) => [level, label] as const,
    ),
};

/** In the order of menus. */
export const exportFormats: readonly ExportFormat[] = [
  {
    id: 'wav',
    label: 'Wave PCM (*.wav)',
    ext: 'wav',
    exts: ['wav', 'wave', 'bwf', 'rf64'],
    mime: 'audio/wav',
    bitDepths: [8, 16, 24, 32],
    maxChannels: 8,
    markers: true,
    unsupportedFields: ['albumArtist', 'composer', 'bpm', 'key'],
    settings: [],
  },
  {
    id: 'aiff',
    label: 'AIFF (*.aif, *.aiff)',
    ext: 'aif',
    exts: ['aif', 'aiff', 'aifc'],
    mime: 'audio/aiff',
    bitDepths: [8, 16, 24, 32],
    maxChannels: 8,
    markers: true,
    settings: [],
  },
  {
    id: 'flac',
    label: 'FLAC (*.flac)',
    ext: 'flac',
    exts: ['flac'],
    mime: 'audio/flac',
    bitDepths: [8, 16, 24],
    maxRate: 655350,
    maxChannels: 8,
    settings: [levelSetting],
  },
  {
    id: 'mp3',
    label: 'MP3 Audio (*.mp3)',
    ext: 'mp3',
    exts: ['mp3'],
    mime: 'audio/mpeg',
    rates: mp3SampleRates,
    maxChannels: 2,
    defaultDither: 'none',
    settings: [bitrateSetting('Bitrate (CBR)', 192, mp3BitrateChoices)],
  },
  {
    id: 'opus',
    label: 'Ogg Opus (*.opus)',
    ext: 'opus',
    exts: ['opus'],
    mime: 'audio/ogg',
    rates: [48000],
    maxChannels: 2,
    platform: true,
    settings: [bitrateSetting('Bitrate', 128, () => [32, 48, 64, 96, 128, 160, 192, 256])],
  },
  {
    id: 'm4a',
    label: 'AAC in MPEG-4 (*.m4a)',
    ext: 'm4a',
    exts: ['m4a', 'mp4', 'aac'],
    mime: 'audio/mp4',
    rates: [44100, 48000],
    maxChannels: 2,
    unsupportedFields: metadataFields
      .map(({ id }) => id)
      .filter((id) => !mp4Atoms.some(([field]) => field === id)),
    platform: true,
    settings: [bitrateSetting('Bitrate', 192, () => [96, 128, 160, 192])],
  },
];

export function getExportFormat(id: unknown): ExportFormat | null {
  return exportFormats.find((format) => format.id === id) ?? null;
}

/** The label without the extensions. */
export function formatName({ label }: ExportFormat): string {
  return label.replace(/ \(.*/, '');
}

/** Returns the format of a file by its extension. Null: it can't be written. */
export function formatIdFromFileName(name: string): ExportFormatId | null {
  const extension = fileExtension(name);
  return exportFormats.find(({ exts }) => exts.includes(extension))?.id ?? null;
}
