import type { AudioDocument } from '../audio/audio-document';
import { stateLength } from '../audio/state';
import type { Marker } from '../core/documents/markers';
import { rememberFileOptions } from './export/document-options';
import { formatIdFromFileName, getExportFormat } from './export/export-formats';
import { documentSampleType, normalizeExportOptions } from './export/export-options';
import { resampleCartTimers } from './formats/broadcast-chunks';
import { readForeignMetadata } from './formats/file-tags';
import type { ForeignMetadata } from './formats/foreign-metadata';
import { readMp3Bitrate } from './formats/mp3-bitrate';
import { resampleLoops } from './formats/sampler-chunk';
import { readCloudFile } from './sdk';

/** Parts of a document's file that are not in the document, and the audio properties at the time of opening. */
interface OpenedFile {
  readonly parts: Promise<readonly ForeignMetadata[]>;
  readonly length: number;
  readonly sampleRate: number;
  readonly markers: readonly Marker[];
}

const openedFiles = new WeakMap<AudioDocument, OpenedFile>();

/** Remembers the file's bit rate, and metadata that this program doesn't use, so that Save can keep both. */
export async function rememberOpenedFile(document: AudioDocument, file: Blob): Promise<void> {
  const { length, sampleRate, state } = document;
  const parts = readForeignMetadata(file).catch(() => []);
  openedFiles.set(document, { parts, length, sampleRate, markers: state.markers });
  await rememberBitrate(document, file, parts).catch(() => {});
}

/** Returns those unknown parts of the document's file that are still valid for a file with this audio at `fileRate`. */
export async function foreignMetadataOf(
  document: AudioDocument,
  { length, sampleRate, markers }: Pick<OpenedFile, 'length' | 'sampleRate' | 'markers'>,
  fileRate: number,
): Promise<readonly ForeignMetadata[]> {
  const opened = openedFiles.get(document);
  const { entries, index } = document.history;
  // Includes the steps before: after a cut and a paste elsewhere, the duration is the same again, but not the times.
  const sameDuration =
    opened &&
    hasDurationOf(opened, length, sampleRate) &&
    entries
      .slice(0, index + 1)
      .every(({ state }) => hasDurationOf(opened, stateLength(state), state.sampleRate));
  const sameFrames = sameDuration && opened.sampleRate === fileRate;
  const sameMarkers = sameFrames && opened.markers === markers;
  return (await (opened?.parts ?? readStoredMetadata(document))).flatMap((part) => {
    if (part.validFor === 'same markers') return sameMarkers ? [part] : [];
    if (part.validFor === 'same duration') return sameDuration ? [part] : [];
    if (part.validFor !== 'same length' || sameFrames) return [part];
    const resample = part.kind === 'cart-timers' ? resampleCartTimers : part.id === 'smpl' && resampleLoops;
    return resample && sameDuration
      ? [{ ...part, body: resample(part.body, opened.sampleRate, fileRate) }]
      : [];
  });
}

function hasDurationOf(opened: OpenedFile, length: number, sampleRate: number): boolean {
  return Math.abs(length - (opened.length * sampleRate) / opened.sampleRate) < 1;
}

/** For documents that were recovered after a crash. */
async function readStoredMetadata({ source }: AudioDocument): Promise<readonly ForeignMetadata[]> {
  if (!source.path) return [];
  return readCloudFile(source.path)
    .then(readForeignMetadata)
    .catch(() => []);
}

/** Heuristic. The ratio of the file size to the nominal bit rate, due to the container and bit rate fluctuations. */
const containerOverhead = 1.05;

/** Heuristic. Bytes of headers and encoder delay, which are a large share of short files. */
const headerBytes = 1000;

/** Selects the lowest available bit rate that is not below that of the file. */
async function rememberBitrate(
  document: AudioDocument,
  file: Blob,
  parts: OpenedFile['parts'],
): Promise<void> {
  const format = formatIdFromFileName(document.name);
  const setting = format && getExportFormat(format)?.settings.find(({ id }) => id === 'bitrate');
  if (!setting) return;
  const isMp3 = format === 'mp3';
  const fileBitrate = isMp3 ? await readMp3Bitrate(file) : audioBitrate(document, file, await parts);
  if (!fileBitrate) return;
  const sampleType = documentSampleType(document);
  const available = setting.options(sampleType.sampleRate).map(([bitrate]) => bitrate);
  // The encoders of other formats stay below their nominal bit rate, so each Save would select the next lower one.
  const minBitrate = isMp3 ? fileBitrate : Math.max(fileBitrate, setting.default);
  const bitrate = available.find((rate) => rate >= minBitrate) ?? available.at(-1);
  const { options } = normalizeExportOptions(format, { ...sampleType, settings: { bitrate } });
  rememberFileOptions(document, { ...options, ...sampleType });
}

/** In kbit/s, without cover pictures: with them, each Save would select the next higher bit rate. */
function audioBitrate({ duration }: AudioDocument, file: Blob, parts: readonly ForeignMetadata[]): number {
  const audioBytes = parts.reduce((bytes, { body }) => bytes - body.length, file.size - headerBytes);
  return (audioBytes * 8) / duration / 1000 / containerOverhead;
}
