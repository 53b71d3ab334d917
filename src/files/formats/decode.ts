import { fileExtension } from '../../core/file-names';
import { describeAiff, isAiffFile, readAiffHeader } from './aiff-reader';
import { readFileChunks } from './chunks';
import type { DecodedAudio } from './decoded-audio';
import { undecodableFormats, videoExtensions } from './file-types';
import { readFlacInfo } from './flac-info';
import { probeAudioFile } from './header-probe';
import { cutLongStream, type LongStream } from './long-stream';
import { decodePcmInSlices, decodePcmParts, type PcmFile } from './pcm-reader';
import { sniffSampleRate } from './sample-rate';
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
  const decoder = openDecoder(sniffSampleRate(bytes));
  const long = cutLongStream(bytes);
  if (!long && (await readDuration(bytes)) * decoder.sampleRate > mostWholeSamples) {
    throw new Error(`${title} is too long to be decoded at once. Convert it to WAV, FLAC or MP3 first.`);
  }
  const channels = await (long ? decodePieces(decoder, long) : decode(decoder, file)).catch(() => {
    throw new Error(undecodedMessage(title, extension));
  });
  if (!channels[0]?.length) throw new Error(`${title} contains no audio.`);
  if (flac && flac.bitDepth <= 16) restoreWholeSteps(channels);
  return {
    sampleRate: decoder.sampleRate,
    channels,
    bitDepth: flac?.bitDepth ?? 16,
    float: false,
    format: flac ? 'flac' : extension.replace(/^aif$/, 'aiff') || 'audio',
    markers: [],
    meta,
  };
}

/** The most that browsers decode in one go, a channel. Beyond it some end the whole page. */
const mostWholeSamples = 2 ** 28;

/** In seconds; 0 when the file doesn't tell. */
async function readDuration(bytes: Uint8Array): Promise<number> {
  const read = async (start: number, end: number) => bytes.subarray(start, end);
  const { duration = 0 } = await probeAudioFile(bytes.length, read).catch(() => ({ duration: 0 }));
  return duration;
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

async function decode(decoder: OfflineAudioContext, file: ArrayBuffer): Promise<Float32Array<ArrayBuffer>[]> {
  const audio = await decoder.decodeAudioData(file);
  return Array.from({ length: audio.numberOfChannels }, (_, channel) => audio.getChannelData(channel));
}

async function decodePieces(
  decoder: OfflineAudioContext,
  { samples, pieces }: LongStream,
): Promise<Float32Array<ArrayBuffer>[]> {
  let whole: Float32Array<ArrayBuffer>[] = [];
  let length = 0;
  for (const { file, skipped } of pieces) {
    const piece = await decode(decoder, await file.arrayBuffer());
    if (length === 0) whole = piece.map(() => new Float32Array(samples));
    const end = Math.min(piece[0].length, skipped + samples - length);
    whole.forEach((channel, i) => channel.set((piece[i] ?? piece[0]).subarray(skipped, end), length));
    length += end - skipped;
  }
  return whole.map((channel) => channel.subarray(0, length));
}

/** Decoding resamples to the rate of its context, so the context takes the file's own. */
function openDecoder(sampleRate: number): OfflineAudioContext {
  const usual = 48000;
  try {
    return new OfflineAudioContext(1, 1, sampleRate || usual);
  } catch {
    return new OfflineAudioContext(1, 1, usual);
  }
}

function undecodedMessage(title: string, extension: string): string {
  return videoExtensions.includes(extension)
    ? `No audio could be read from ${title}. The video may have no audio track, or its audio codec is not supported by this browser (AAC, MP3, Opus and Vorbis are).`
    : `${title} could not be decoded. It may be damaged or in a format this browser does not support.`;
}
