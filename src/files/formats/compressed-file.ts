import { type EncodedPacket, EncodedPacketSink, type InputAudioTrack } from 'mediabunny';
import { fileExtension } from '../../core/file-names';
import type { UndecodedFile } from '../decode-messages';
import type { FileFacts, SoundPart } from './decoded-audio';
import { readFileTags } from './file-tags';
import { isFlacFile, readFlacInfo } from './flac-info';
import { opusPreSkip, opusRate } from './opus-head';
import {
  type DecodedRun,
  durationOf,
  PacketDecoder,
  type PacketRun,
  timingTolerance,
} from './packet-decoder';
import { openTrack, readRuns, type TimedRun } from './packet-runs';
import { describePcmCodec, openPcmDecoder } from './pcm-packets';
import { SampleParts } from './sample-parts';
import { readStatedLength, type StatedLength } from './sound-end';
import { openStretches, type StretchedFile } from './stretches';

/** What is known once all is decoded. */
type SoundFacts = Pick<FileFacts, 'sampleRate' | 'frames' | 'flaw'>;

/** A file whose sound this browser decodes piece by piece. */
interface CompressedFile extends Pick<FileFacts, 'bitDepth' | 'float' | 'meta' | 'format'> {
  readonly sound: AsyncGenerator<SoundPart, SoundFacts>;
}

/**
 * Opens the first sound track of a compressed file for the browser's streaming decoder. Where that cannot read it,
 * gives what the browser's other decoder must know. For threads.
 */
export async function openCompressedFile(file: Blob, name: string): Promise<CompressedFile | UndecodedFile> {
  const stream = await openStretches(file);
  let read = 0;
  const track = await openTrack(stream.first, (bytes) => {
    read = bytes;
  });
  const config = await track?.getDecoderConfig().catch(() => null);
  const { lossless, ...kind } = describeSamples(config);
  const isFlac = isFlacFile(new Uint8Array(await file.slice(0, 4).arrayBuffer()));
  const facts = {
    ...kind,
    meta: await readFileTags(stream.whole),
    format: isFlac ? 'flac' : fileExtension(name).replace(/^aif$/, 'aiff') || 'audio',
  };
  const decoder = config && (openPcmDecoder(config) ?? (await openPacketDecoder(config)));
  if (!track || !decoder) return { ...facts, undecoded: true, lossless, sampleRate: config?.sampleRate ?? 0 };
  const sound = decodeTrack(stream, track, config, decoder, () => read / stream.whole.size);
  return { ...facts, sound };
}

interface RunDecoder {
  /** `follows` tells that the run begins where the one before it ended. Null when none of it can be decoded. */
  decode(packets: PacketRun, follows: boolean): Promise<DecodedRun | null>;
}

async function openPacketDecoder(config: AudioDecoderConfig): Promise<RunDecoder | null> {
  if (typeof AudioDecoder === 'undefined') return null;
  // It throws where a damaged header says what cannot be.
  const answer = await AudioDecoder.isConfigSupported(config).catch(() => null);
  return answer?.supported ? new PacketDecoder(config) : null;
}

async function* decodeTrack(
  { whole: file, next }: StretchedFile,
  track: InputAudioTrack,
  config: AudioDecoderConfig,
  decoder: RunDecoder,
  readFraction: () => number,
): AsyncGenerator<SoundPart, SoundFacts> {
  const parts = new SampleParts();
  let sampleRate = 0;
  /** Where the next run begins, in frames, and the seconds without sound before it. */
  let at = 0;
  let silence = await findStart(track, config);
  let damaged = false;
  let last: EncodedPacket | null = null;
  const runs = readRuns(track, next, () => {
    damaged = true;
  });
  for await (const { packets, gap, isResumed, sound } of decodeAhead(runs, decoder)) {
    last = packets[packets.length - 1];
    damaged ||= isResumed || !sound || sound.damaged;
    silence += sound ? gap : gap + durationOf(packets);
    if (!sound) continue;
    sampleRate ||= sound.sampleRate;
    at += Math.round(silence * sampleRate);
    silence = 0;
    for (const channels of parts.add(at, sound.channels)) yield { channels, fraction: readFraction() };
    at += sound.channels[0].length;
  }
  if (!last || parts.frames === 0) return { sampleRate: config.sampleRate, frames: 0 };
  yield { channels: parts.finish(), fraction: 1 };
  const { whole = 0, ...stated } = await readStatedLength(file, track, last).catch((): StatedLength => ({}));
  const isCutOff = parts.frames < (whole - shortestLoss) * sampleRate;
  return {
    sampleRate,
    frames: findEnd(parts.frames, sampleRate, stated),
    flaw: isCutOff ? 'incomplete' : damaged ? 'damaged' : undefined,
  };
}

/** In seconds: less than this many encoders miscount. */
const shortestLoss = 0.2;

function findEnd(frames: number, sampleRate: number, { end, padding = 0 }: StatedLength): number {
  const stated = end === undefined ? frames - Math.round(padding * sampleRate) : Math.round(end * sampleRate);
  return Math.min(frames, stated);
}

/** Decodes the next run while the one before is being used. */
async function* decodeAhead(
  runs: AsyncIterable<TimedRun>,
  decoder: RunDecoder,
): AsyncGenerator<TimedRun & { readonly sound: DecodedRun | null }> {
  const decode = async (run: TimedRun) => ({
    ...run,
    sound: await decoder.decode(run.packets, run.gap === 0 && !run.isResumed),
  });
  let ahead: ReturnType<typeof decode> | null = null;
  for await (const run of runs) {
    const decoding = decode(run);
    if (ahead) yield await ahead;
    ahead = decoding;
  }
  if (ahead) yield await ahead;
}

/**
 * Where the first packet belongs, in seconds; below 0 for what an encoder puts before the sound. Only beside a picture
 * does a late start count: streams that were joined late go on with the sender's time.
 */
async function findStart(
  track: InputAudioTrack,
  { codec, description }: AudioDecoderConfig,
): Promise<number> {
  const first = await new EncodedPacketSink(track).getFirstPacket();
  if (!first) return 0;
  // Vorbis has no sound in its first packet.
  const silence = codec === 'vorbis' ? first.duration : 0;
  const start = first.timestamp + silence;
  if (start > 0) {
    const picture = await track.input.getPrimaryVideoTrack();
    return (picture ? Math.max(0, start - (await picture.getFirstTimestamp())) : 0) - silence;
  }
  if (codec !== 'opus' || !description) return first.timestamp;
  // Some files round it to milliseconds.
  const leadIn = -opusPreSkip(description as Uint8Array) / opusRate;
  return Math.abs(start - leadIn) < timingTolerance ? leadIn : start;
}

/** Lossy sound has no bit depth of its own. */
function describeSamples(config: AudioDecoderConfig | null | undefined) {
  const pcm = config && describePcmCodec(config.codec);
  const flac =
    config?.codec === 'flac' && readFlacInfo((config.description ?? new Uint8Array()) as Uint8Array);
  if (flac) return { bitDepth: flac.bitDepth, float: false, lossless: true };
  return pcm ? { ...pcm, lossless: true } : { bitDepth: 16, float: false, lossless: false };
}
