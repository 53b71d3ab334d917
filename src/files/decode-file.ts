import { SampleChannel } from '../audio/samples';
import type { DecodeReply } from './decode-messages';
import { isAiffFile } from './formats/aiff-reader';
import { decodeAudioFile, type FileFacts } from './formats/decode';
import { isWavFile } from './formats/wav-reader';

/** From this size on, reading a file into memory and unpacking its samples would hold up the page. */
const largeBytes = 8 * 1024 ** 2;

/** From this size on, browsers read no file as a whole. */
const tooLargeBytes = 2 ** 31 - 1;

interface OpenedFile extends FileFacts {
  readonly channels: SampleChannel[];
}

/** Reads any audio file, and leaves the page free meanwhile. Errors are worded for the user. */
export async function decodeFile(file: Blob, name: string): Promise<OpenedFile> {
  if (file.size >= largeBytes && (await isUncompressed(file))) return decodeInThread(file);
  if (file.size >= tooLargeBytes) {
    throw new Error(
      `"${name}" is too large for this browser. Only WAV and AIFF files may have more than 2 GB.`,
    );
  }
  const { channels, ...facts } = await decodeAudioFile(await file.arrayBuffer(), name);
  return { ...facts, channels: toSampleChannels(channels) };
}

/** The browser's own decoder, which reads everything else, has a thread already and works from the page alone. */
async function isUncompressed(file: Blob): Promise<boolean> {
  const start = new Uint8Array(await file.slice(0, 12).arrayBuffer());
  return isWavFile(start) || isAiffFile(start);
}

async function decodeInThread(file: Blob): Promise<OpenedFile> {
  const worker = new Worker(new URL('./decode-worker.ts', import.meta.url), { type: 'module' });
  const parts: SampleChannel[][] = [];
  try {
    const facts = await new Promise<FileFacts>((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<DecodeReply>) => {
        if (data.type === 'part') parts.push(toSampleChannels(data.channels));
        else if (data.type === 'done') resolve(data.facts);
        else reject(new Error(data.message));
      };
      worker.onerror = ({ message }) => reject(new Error(message));
      worker.postMessage(file);
    });
    const [first, ...others] = parts;
    return { ...facts, channels: first.map((start, i) => start.concat(...others.map((part) => part[i]))) };
  } finally {
    worker.terminate();
  }
}

function toSampleChannels(channels: readonly Float32Array[]): SampleChannel[] {
  return channels.map((samples) => SampleChannel.fromSamples(samples));
}
