import { SampleChannel } from '../audio/samples';
import { fileExtension } from '../core/file-names';
import type { UndecodedFile } from './decode/file-messages';
import { decodeWithBrowser } from './formats/browser-decoder';
import { readBytes } from './formats/bytes';
import { type ChunkFile, isChunkFile, parseChunkFile, readChunkFile } from './formats/chunk-file';
import type { DecodeControls, DecodedAudio, FileFacts, OpenedAudio } from './formats/decoded-audio';
import { undecodableFormat, videoExtensions } from './formats/file-types';
import { restoreIntegerSamples } from './formats/integer-samples';
import { findMovies } from './formats/mp4-movie';
import { findOggLinks } from './formats/ogg-links';
import { decodePcm } from './formats/pcm-reader';
import { fourCc } from './formats/text';
import { findMpegInWav } from './formats/wav-reader';

/** Up to this size in bytes, decoding PCM in the page is faster than starting threads. */
const maxUnthreadedBytes = 2 ** 20;

/** Decodes any audio file at its own sample rate, without blocking the page. Error messages are written for users. */
export async function decodeFile(file: Blob, name = '', controls: DecodeControls = {}): Promise<OpenedAudio> {
  if (file.size === 0) {
    // A file that was moved after it was chosen has size 0, too. Reading it fails here.
    await file.arrayBuffer();
    throw new Error(`${titleOf(name)} is empty.`);
  }
  const head = await readBytes(file, 0, 12);
  if (isChunkFile(head)) {
    const chunkFile = await readChunkFile(file);
    const mpeg = chunkFile.isWav ? findMpegInWav(chunkFile.chunks) : null;
    if (!mpeg) return decodeChunkFile(file, chunkFile, controls);
    const { markers, meta, start, size } = mpeg;
    const opened = await decodeCompressed(file.slice(start, start + size), name, controls);
    return { ...opened, markers, meta, format: 'wav' };
  }
  const undecodable = undecodableFormat(fileExtension(name), head);
  if (undecodable) {
    throw new Error(
      `${titleOf(name)} is ${undecodable}, which browsers cannot decode. Convert it to WAV, FLAC or MP3 first.`,
    );
  }
  return decodeCompressed(file, name, controls);
}

/** Decodes any audio file to plain arrays. */
export async function decodeAudioFile(
  file: ArrayBuffer,
  name = '',
): Promise<DecodedAudio & Pick<FileFacts, 'format'>> {
  const { channels, ...facts } = await decodeFile(new Blob([file]), name);
  return { ...facts, channels: channels.map((channel) => channel.toArray()) };
}

async function decodeChunkFile(
  file: Blob,
  chunkFile: ChunkFile,
  controls: DecodeControls,
): Promise<OpenedAudio> {
  const { pcm, ...facts } = parseChunkFile(chunkFile);
  if (file.size <= maxUnthreadedBytes) {
    const channels = decodePcm(new Uint8Array(await file.arrayBuffer()), pcm);
    return { ...facts, channels: channels.map((samples) => SampleChannel.fromSamples(samples)) };
  }
  const { decodePcmFile } = await import('./decode/threads');
  return { ...facts, channels: await decodePcmFile(file, pcm, controls) };
}

async function decodeCompressed(file: Blob, name: string, controls: DecodeControls): Promise<OpenedAudio> {
  const isMovie = fourCc(await readBytes(file, 0, 8), 4) === 'ftyp';
  const links = await (isMovie ? findMovies : findOggLinks)(file);
  if (links.length === 1) return decodeStream(file, name, controls);
  const { joinLinks } = await import('./decode/join-links');
  return joinLinks(links, (link, linkControls) => decodeStream(link, name, linkControls), controls);
}

async function decodeStream(file: Blob, name: string, controls: DecodeControls): Promise<OpenedAudio> {
  const { decodeCompressedFile } = await import('./decode/threads');
  const opened = await decodeCompressedFile(file, name, controls);
  if ('undecoded' in opened) {
    if (!opened.isVideoWithoutAudio) return decodeAtOnce(file, name, opened);
    throw new Error(`No audio could be read from ${titleOf(name)}. The video has no audio track.`);
  }
  if (opened.channels.length === 0) {
    throw new Error(opened.flaw ? undecodedMessage(name) : emptyMessage(name));
  }
  return opened;
}

/** Decodes the whole file at once, for browsers without a streaming decoder and formats that it doesn't support. */
async function decodeAtOnce(
  file: Blob,
  name: string,
  { sampleRate: statedRate, undecoded, isVideoWithoutAudio, lossless, ...facts }: UndecodedFile,
): Promise<OpenedAudio> {
  if (typeof OfflineAudioContext === 'undefined') throw new Error('This browser cannot decode audio files.');
  const audio = await decodeWithBrowser(file, statedRate).catch(() => {
    throw new Error(undecodedMessage(name));
  });
  if (!audio) {
    throw new Error(
      `${titleOf(name)} is too long for this browser to decode. Convert it to WAV or AIFF first.`,
    );
  }
  const { sampleRate, channels } = audio;
  if (!channels[0]?.length) throw new Error(emptyMessage(name));
  if (lossless && facts.bitDepth <= 16) restoreIntegerSamples(channels);
  return {
    ...facts,
    sampleRate,
    channels: channels.map((samples) => SampleChannel.fromSamples(samples)),
    markers: [],
  };
}

function titleOf(name: string): string {
  return `"${name || 'This file'}"`;
}

function emptyMessage(name: string): string {
  return `${titleOf(name)} contains no audio.`;
}

function undecodedMessage(name: string): string {
  return videoExtensions.includes(fileExtension(name))
    ? `No audio could be read from ${titleOf(name)}. The video may have no audio track, or its audio codec is not supported by this browser (AAC, MP3, Opus and Vorbis are).`
    : `${titleOf(name)} could not be decoded. It may be damaged or in a format this browser does not support.`;
}
