import { fileExtension } from '../../core/file-names';
import { describeAiff, isAiffFile, readAiffHeader } from './aiff-reader';
import { decodeWithBrowser } from './browser-decoder';
import { readFileChunks } from './chunks';
import type { DecodedAudio } from './decoded-audio';
import { undecodableFormats, videoExtensions } from './file-types';
import { readFlacInfo } from './flac-info';
import { decodePcmInSlices, decodePcmParts, type PcmFile } from './pcm-reader';
import { readTags } from './tags';
import { fourCc } from './text';
import { describeWav, isWavFile, readWavHeader } from './wav-reader';
import { restoreWholeSteps } from './whole-steps';

export interface DecodedFile extends DecodedAudio {
  /** An extension, as documents remember where they came from. */
  readonly format: string;
}

/**
 * Opens the bytes of any audio file, at the rate it was made at. Errors are worded for the user. The buffer is
 * taken over: the browser's decoder leaves it empty.
 */
export async function decodeAudioFile(file: ArrayBuffer, name = ''): Promise<DecodedFile> {
  const bytes = new Uint8Array(file);
  const title = `"${name || 'This file'}"`;
  if (bytes.length === 0) throw new Error(`${title} is empty.`);
  if (isWavFile(bytes)) return { ...(await decodePcmBytes(bytes, readWavHeader(bytes))), format: 'wav' };
  if (isAiffFile(bytes)) return { ...(await decodePcmBytes(bytes, readAiffHeader(bytes))), format: 'aiff' };
  const extension = fileExtension(name);
  const undecodable = undecodableFormats.get(extension);
  if (undecodable) {
    throw new Error(
      `${title} is ${undecodable}, which browsers cannot decode. Convert it to WAV, FLAC or MP3 first.`,
    );
  }
  if (typeof OfflineAudioContext === 'undefined') throw new Error('This browser cannot decode audio files.');
  const flac = readFlacInfo(bytes);
  const meta = readTags(bytes);
  const audio = await decodeWithBrowser(file).catch(() => {
    throw new Error(undecodedMessage(title, extension));
  });
  if (!audio) {
    throw new Error(`${title} is too long to be decoded at once. Convert it to WAV, FLAC or MP3 first.`);
  }
  if (!audio.channels[0]?.length) throw new Error(`${title} contains no audio.`);
  if (flac && flac.bitDepth <= 16) restoreWholeSteps(audio.channels);
  return {
    ...audio,
    bitDepth: flac?.bitDepth ?? 16,
    float: false,
    format: flac ? 'flac' : extension.replace(/^aif$/, 'aiff') || 'audio',
    markers: [],
    meta,
  };
}

async function decodePcmBytes(bytes: Uint8Array, { pcm, ...file }: PcmFile): Promise<DecodedAudio> {
  return { ...file, channels: await decodePcmInSlices(bytes, pcm) };
}

/** What a file says about its samples, which come separately. */
export type FileFacts = Omit<DecodedFile, 'channels'>;

/**
 * Opens a WAV or AIFF file that may be too long for memory, and gives its samples part by part. For threads,
 * since it does not pause.
 */
export async function openLongFile(
  file: Blob,
): Promise<{ facts: FileFacts; parts: AsyncIterable<Float32Array<ArrayBuffer>[]> }> {
  const start = new Uint8Array(await file.slice(0, 12).arrayBuffer());
  const isWav = isWavFile(start);
  const chunks = await readFileChunks(file, isWav);
  const { pcm, ...facts } = isWav ? describeWav(chunks) : describeAiff(chunks, fourCc(start, 8));
  return { facts: { ...facts, format: isWav ? 'wav' : 'aiff' }, parts: decodePcmParts(file, pcm) };
}

function undecodedMessage(title: string, extension: string): string {
  return videoExtensions.includes(extension)
    ? `No audio could be read from ${title}. The video may have no audio track, or its audio codec is not supported by this browser (AAC, MP3, Opus and Vorbis are).`
    : `${title} could not be decoded. It may be damaged or in a format this browser does not support.`;
}
