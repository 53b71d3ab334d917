import type { AudioDocument } from '../audio/audio-document';
import type { Marker } from '../core/documents/markers';
import { rememberFileOptions } from './export/document-options';
import { formatIdFromFileName, getExportFormat } from './export/export-formats';
import { documentSampleType, normalizeExportOptions } from './export/export-options';
import { resampleCartTimers } from './formats/broadcast-chunks';
import { readForeignParts } from './formats/file-tags';
import type { ForeignPart } from './formats/foreign-parts';
import { readMp3Bitrate } from './formats/mp3-bitrate';
import { resampleLoops } from './formats/sampler-chunk';
import { readCloudFile } from './sdk';

/** What a document's file held that the document does not, and what the sound was like then. */
interface OpenedFile {
  readonly parts: Promise<readonly ForeignPart[]>;
  readonly length: number;
  readonly sampleRate: number;
  readonly markers: readonly Marker[];
}

const openedFiles = new WeakMap<AudioDocument, OpenedFile>();

/** Lets Save give back what the program itself has no use for, and keep the bit rate. */
export async function rememberOpenedFile(document: AudioDocument, file: Blob): Promise<void> {
  const { length, sampleRate, state } = document;
  const parts = readForeignParts(file).catch(() => []);
  openedFiles.set(document, { parts, length, sampleRate, markers: state.markers });
  await rememberBitrate(document, file, parts).catch(() => {});
}

/** Of what the document's file held, all that is still true of a file with this sound at that rate. */
export async function foreignPartsOf(
  document: AudioDocument,
  { length, sampleRate, markers }: Pick<OpenedFile, 'length' | 'sampleRate' | 'markers'>,
  fileRate: number,
): Promise<readonly ForeignPart[]> {
  const opened = openedFiles.get(document);
  const sameDuration = opened && Math.abs(length - (opened.length * sampleRate) / opened.sampleRate) < 1;
  const sameFrames = sameDuration && opened.sampleRate === fileRate;
  const sameMarkers = sameFrames && opened.markers === markers;
  return (await (opened?.parts ?? readStoredParts(document))).flatMap((part) => {
    if (part.holdsFor === 'same markers') return sameMarkers ? [part] : [];
    if (part.holdsFor === 'same duration') return sameDuration ? [part] : [];
    if (part.holdsFor !== 'same length' || sameFrames) return [part];
    const resample = part.place === 'cart-timers' ? resampleCartTimers : part.id === 'smpl' && resampleLoops;
    return resample && sameDuration
      ? [{ ...part, body: resample(part.body, opened.sampleRate, fileRate) }]
      : [];
  });
}

/** For documents that came back after a crash. */
async function readStoredParts({ source }: AudioDocument): Promise<readonly ForeignPart[]> {
  if (!source.path) return [];
  return readCloudFile(source.path)
    .then(readForeignParts)
    .catch(() => []);
}

/** How much larger than its bit rate says packaging and a wavering encoder make a file. */
const packaging = 1.05;

/** What it begins with, in bytes: headers, and packets from before the sound. In a short file that is a good part. */
const startBytes = 1000;

/** The lowest bit rate on offer that is no worse than the file's own. */
async function rememberBitrate(
  document: AudioDocument,
  file: Blob,
  parts: OpenedFile['parts'],
): Promise<void> {
  const format = formatIdFromFileName(document.name);
  const setting = format && getExportFormat(format)?.settings.find(({ id }) => id === 'bitrate');
  if (!setting) return;
  const isMp3 = format === 'mp3';
  const own = isMp3 ? await readMp3Bitrate(file) : soundBitrate(document, file, await parts);
  if (!own) return;
  const sampleType = documentSampleType(document);
  const offered = setting.options(sampleType.sampleRate).map(([bitrate]) => bitrate);
  // Encoders of the other formats spend less than they are allowed: each Save would take the next lower rate.
  const least = isMp3 ? own : Math.max(own, setting.default);
  const bitrate = offered.find((rate) => rate >= least) ?? offered.at(-1);
  const { options } = normalizeExportOptions(format, { ...sampleType, settings: { bitrate } });
  rememberFileOptions(document, { ...options, ...sampleType });
}

/** In kbit/s, without the cover pictures: each Save would take the next higher rate. */
function soundBitrate({ duration }: AudioDocument, file: Blob, parts: readonly ForeignPart[]): number {
  const soundBytes = parts.reduce((bytes, { body }) => bytes - body.length, file.size - startBytes);
  return (soundBytes * 8) / duration / 1000 / packaging;
}
