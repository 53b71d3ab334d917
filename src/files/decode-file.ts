import { SampleChannel } from '../audio/samples';
import { fileExtension } from '../core/file-names';
import { startPacing } from '../core/pacing';
import type { UndecodedFile } from './decode-messages';
import { decodeWithBrowser } from './formats/browser-decoder';
import { decodeChunkFile, isChunkFile, readChunkFile } from './formats/chunk-file';
import type { DecodedAudio, FileFacts, SoundPart } from './formats/decoded-audio';
import { undecodableFormats, videoExtensions } from './formats/file-types';
import { findMp3InWav } from './formats/wav-reader';
import { restoreWholeSteps } from './formats/whole-steps';

/** From this size on, unpacking samples would hold up the page. */
const largeBytes = 8 * 1024 ** 2;

export interface OpenedFile extends Omit<FileFacts, 'frames'> {
  readonly channels: SampleChannel[];
}

export interface DecodeControls {
  /** From 0 to 1. */
  onProgress?(fraction: number): void;
  signal?: AbortSignal;
}

/** Reads any audio file, at the rate it was made at, and leaves the page free meanwhile. Errors are worded for the user. */
export async function decodeFile(
  file: Blob,
  name = '',
  { onProgress, signal }: DecodeControls = {},
): Promise<OpenedFile> {
  const title = `"${name || 'This file'}"`;
  if (file.size === 0) throw new Error(`${title} is empty.`);
  const isPlain = isChunkFile(new Uint8Array(await file.slice(0, 12).arrayBuffer()));
  const small = isPlain && file.size < largeBytes ? await decodeOnPage(file) : null;
  if (small) return small;
  const undecodable = undecodableFormats.get(fileExtension(name));
  if (undecodable && !isPlain) {
    throw new Error(
      `${title} is ${undecodable}, which browsers cannot decode. Convert it to WAV, FLAC or MP3 first.`,
    );
  }
  const sound = new ReceivedSound();
  const { decodeInThread } = await import('./decode-thread');
  const facts = await decodeInThread(
    { file, name },
    {
      signal,
      onPart(part) {
        sound.add(part);
        onProgress?.(part.fraction);
      },
    },
  );
  if ('undecoded' in facts) return decodeAtOnce(file, name, title, facts);
  if (facts.frames === 0 && !isPlain) throw new Error(undecodedMessage(title, fileExtension(name)));
  return sound.finish(facts);
}

/** The same for callers that need plain arrays. */
export async function decodeAudioFile(
  file: ArrayBuffer,
  name = '',
): Promise<DecodedAudio & Pick<FileFacts, 'format'>> {
  const { channels, ...facts } = await decodeFile(new Blob([file]), name);
  return { ...facts, channels: channels.map((channel) => channel.toArray()) };
}

/** The parts of a file's samples as they come in. */
class ReceivedSound {
  readonly #parts: SampleChannel[][] = [];

  add({ channels }: SoundPart): void {
    this.#parts.push(channels.map((samples) => SampleChannel.fromSamples(samples)));
  }

  finish({ frames, ...facts }: FileFacts): OpenedFile {
    const [first, ...others] = this.#parts;
    const channels = first.map((start, i) => start.concat(...others.map((part) => part[i])).slice(0, frames));
    return { ...facts, channels };
  }
}

/** Null for a WAV file that holds a compressed stream. */
async function decodeOnPage(file: Blob): Promise<OpenedFile | null> {
  const chunkFile = await readChunkFile(file);
  if (chunkFile.isWav && findMp3InWav(chunkFile.chunks)) return null;
  const sound = new ReceivedSound();
  const parts = decodeChunkFile(file, chunkFile);
  const pace = startPacing();
  for (;;) {
    const next = await parts.next();
    if (next.done) return sound.finish(next.value);
    sound.add(next.value);
    await pace();
  }
}

/** For browsers without a streaming decoder, and for formats that it does not read. */
async function decodeAtOnce(
  file: Blob,
  name: string,
  title: string,
  { sampleRate: statedRate, undecoded, lossless, ...facts }: UndecodedFile,
): Promise<OpenedFile> {
  const extension = fileExtension(name);
  if (typeof OfflineAudioContext === 'undefined') throw new Error('This browser cannot decode audio files.');
  const audio = await decodeWithBrowser(file, statedRate).catch(() => {
    throw new Error(undecodedMessage(title, extension));
  });
  if (!audio) {
    throw new Error(`${title} is too long for this browser to decode. Convert it to WAV or AIFF first.`);
  }
  const { sampleRate, channels } = audio;
  if (!channels[0]?.length) throw new Error(`${title} contains no audio.`);
  if (lossless && facts.bitDepth <= 16) restoreWholeSteps(channels);
  return {
    ...facts,
    sampleRate,
    channels: channels.map((samples) => SampleChannel.fromSamples(samples)),
    markers: [],
  };
}

function undecodedMessage(title: string, extension: string): string {
  return videoExtensions.includes(extension)
    ? `No audio could be read from ${title}. The video may have no audio track, or its audio codec is not supported by this browser (AAC, MP3, Opus and Vorbis are).`
    : `${title} could not be decoded. It may be damaged or in a format this browser does not support.`;
}
