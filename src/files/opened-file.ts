import type { AudioDocument } from '../audio/audio-document';
import type { DocumentSource } from '../core/documents/document';
import type { Marker } from '../core/documents/markers';
import { rememberFileOptions } from './export/document-options';
import { formatIdFromFileName, getExportFormat } from './export/export-formats';
import { documentSampleType, normalizeExportOptions } from './export/export-options';
import { readForeignParts } from './formats/file-tags';
import type { ForeignPart } from './formats/foreign-parts';
import { readMp3Bitrate } from './formats/mp3-bitrate';
import { readCloudFile } from './sdk';

/** What a document's file held that the document does not, and what the sound was like then. */
interface OpenedFile {
  /** Null for one that was saved here: to hold it would keep its room taken after the next Save. */
  readonly file: File | null;
  /** Where the document belonged then. */
  readonly source: DocumentSource;
  readonly parts: Promise<readonly ForeignPart[]>;
  readonly length: number;
  readonly sampleRate: number;
  readonly markers: readonly Marker[];
}

const openedFiles = new WeakMap<AudioDocument, OpenedFile>();

/** Lets Save give back what the program itself has no use for, and keep the bit rate. */
export async function rememberOpenedFile(document: AudioDocument, file: Blob): Promise<void> {
  const { length, sampleRate, state, source } = document;
  const parts = readForeignParts(file).catch(() => []);
  openedFiles.set(document, {
    file: file instanceof File ? file : null,
    source,
    parts,
    length,
    sampleRate,
    markers: state.markers,
  });
  await rememberBitrate(document, file).catch(() => {});
}

/** Whether a document was opened from this file of the device, and has not become another one since. */
export async function isOpenFrom(document: AudioDocument, file: File): Promise<boolean> {
  const opened = openedFiles.get(document);
  if (!opened?.file) return false;
  const { name, size, lastModified } = opened.file;
  const { type, path } = document.source;
  return (
    type === opened.source.type &&
    path === opened.source.path &&
    name === file.name &&
    size === file.size &&
    lastModified === file.lastModified &&
    (await holdTheSame(opened.file, file).catch(() => false))
  );
}

const comparedBytes = 4 * 2 ** 20;

/** Takes of several recorders can agree in all but their sound. */
async function holdTheSame(one: Blob, other: Blob): Promise<boolean> {
  for (let at = 0; at < one.size; at += comparedBytes) {
    const read = async (file: Blob) => new Uint8Array(await file.slice(at, at + comparedBytes).arrayBuffer());
    const [bytes, others] = await Promise.all([read(one), read(other)]);
    if (bytes.some((byte, i) => byte !== others[i])) return false;
  }
  return true;
}

/** Of what the document's file held, all that is still true of a file with this sound. */
export async function foreignPartsOf(
  document: AudioDocument,
  { length, sampleRate, markers }: Pick<OpenedFile, 'length' | 'sampleRate' | 'markers'>,
): Promise<readonly ForeignPart[]> {
  const opened = openedFiles.get(document);
  const sameLength = opened?.length === length && opened.sampleRate === sampleRate;
  const sameMarkers = sameLength && opened.markers === markers;
  return (await (opened?.parts ?? readStoredParts(document))).filter(({ holdsFor }) => {
    if (holdsFor === 'same markers') return sameMarkers;
    return holdsFor !== 'same length' || sameLength;
  });
}

/** For documents that came back after a crash. */
async function readStoredParts({ source }: AudioDocument): Promise<readonly ForeignPart[]> {
  if (!source.path) return [];
  return readCloudFile(source.path)
    .then(readForeignParts)
    .catch(() => []);
}

/** The lowest bit rate on offer that is no worse than the file's own. */
async function rememberBitrate(document: AudioDocument, file: Blob): Promise<void> {
  const format = formatIdFromFileName(document.name);
  const setting = format && getExportFormat(format)?.settings.find(({ id }) => id === 'bitrate');
  if (!setting) return;
  const isMp3 = format === 'mp3';
  const own = isMp3 ? await readMp3Bitrate(file) : (file.size * 8) / document.duration / 1000;
  if (!own) return;
  const sampleType = documentSampleType(document);
  const offered = setting.options(sampleType.sampleRate).map(([bitrate]) => bitrate);
  // Encoders of the other formats spend less than they are allowed: each Save would take the next lower rate.
  const least = isMp3 ? own : Math.max(own, setting.default);
  const bitrate = offered.find((rate) => rate >= least) ?? offered.at(-1);
  const { options } = normalizeExportOptions(format, { ...sampleType, settings: { bitrate } });
  rememberFileOptions(document, { ...options, ...sampleType });
}
