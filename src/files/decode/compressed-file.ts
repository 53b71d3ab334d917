import { EncodedPacketSink, type InputAudioTrack } from 'mediabunny';
import { fileExtension } from '../../core/file-names';
import { readBytes, readWindows } from '../formats/bytes';
import { containsNoAudio, type DeclaredDuration, readDeclaredDuration } from '../formats/declared-duration';
import { readFileTags } from '../formats/file-tags';
import { isFlacFile, readFlacInfo } from '../formats/flac-info';
import { type ProbedAudio, probeAudioFile } from '../formats/header-probe';
import { unwrapOggFlac } from '../formats/ogg-damage';
import { opusPreSkip, opusRate } from '../formats/opus-head';
import { fourCc } from '../formats/text';
import type { StreamInfo, TimedPiece, UndecodedFile } from './file-messages';
import { openFlacStream, readFlacPieces } from './flac-stream';
import type { StreamTiming } from './join-pieces';
import {
  durationOf,
  mp3DecoderPeriod,
  type Packet,
  type ReadingWatcher,
  serializeRun,
  timingTolerance,
} from './packet-run';
import { readRuns } from './packet-runs';
import { describePcmCodec } from './pcm-packets';
import { balancedPieceSize } from './piece-size';
import { isVideoWithoutAudio, openTrack, readPackets } from './track-packets';
import { isWebKitOnLinux } from './webkit-on-linux';

/** Queues a piece for decoding. Resolves once there is room for another one (backpressure). */
type EmitPiece = (piece: TimedPiece) => Promise<unknown>;

/**
 * Demuxes an audio track of a compressed file into pieces, which threads decode concurrently. If no thread can decode
 * it, returns the properties of the file, which `decodeAudioData` may support.
 */
export async function readCompressedFile(
  stored: Blob,
  name: string,
  emit: EmitPiece,
): Promise<StreamInfo | UndecodedFile> {
  const leadingZeros = await countLeadingZeros(stored);
  const file = leadingZeros < minLeadingZeros ? stored : stored.slice(leadingZeros);
  const start = await readBytes(file, 0, 4);
  const isOgg = fourCc(start, 0) === 'OggS';
  const reading = new ReadingState();
  if (file !== stored) reading.onDamage();
  const source = (isOgg && (await unwrapOggFlac(file, reading))) || file;
  const format = isFlacFile(start) ? 'flac' : fileExtension(name).replace(/^aif$/, 'aiff') || 'audio';
  const flac = await openFlacStream(source);
  if (flac) {
    const sound = await readFlacPieces(flac, emit);
    const meta = await readFileTags(source);
    return { format, meta, bitDepth: flac.bitDepth, float: false, ...sound, ...reading.flaws };
  }
  const { track, config, others } = await chooseTrack(source, reading);
  const { lossless, ...kind } = describeSamples(config);
  if (track && config && (await containsNoAudio(source, track))) {
    const { sampleRate, numberOfChannels: channels } = config;
    const sound = { start: 0, length: {}, isTruncated: false, empty: { sampleRate, channels } };
    return { format, meta: await readFileTags(source), ...kind, ...sound };
  }
  if (!track || !config || !(await canDecode(config))) {
    const meta = await readFileTags(source);
    // Codecs that only some browsers support, such as Apple Lossless, have no decoder configuration here.
    const sampleRate = (await track?.getSampleRate().catch(() => 0)) ?? 0;
    const isSilent = !track && (await isVideoWithoutAudio(source));
    return { format, meta, ...kind, undecoded: true, lossless, sampleRate, isVideoWithoutAudio: isSilent };
  }
  const sound = await readTrackPieces(source, track, config, reading, emit);
  // Read while the last pieces are still being decoded.
  return { format, meta: await readFileTags(source), ...kind, ...sound, others };
}

/** The number of leading zeros that proves that the start of a file is lost. */
const minLeadingZeros = 64;

/** Returns the number of zeros at the start of a file. */
async function countLeadingZeros(file: Blob): Promise<number> {
  let at = 0;
  for await (const bytes of readWindows(file, 0, file.size, 2 ** 16)) {
    const first = bytes.findIndex((byte) => byte !== 0);
    if (first >= 0) return at + first;
    at += bytes.length;
  }
  return at;
}

/**
 * Chooses the first audio track that can be decoded, or else the first one. `others` is the number of remaining tracks.
 */
async function chooseTrack(file: Blob, reading: ReadingState) {
  const first = await openTrack(file, reading);
  const all = (await first?.input.getAudioTracks().catch(() => null)) ?? [];
  const choices = await Promise.all(
    [first, ...all.filter((track) => track !== first)].map(async (track) => {
      const config = await track?.getDecoderConfig().catch(() => null);
      return { track, config, others: Math.max(0, all.length - 1) };
    }),
  );
  for (const choice of choices) if (choice.config && (await canDecode(choice.config))) return choice;
  return choices[0];
}

/** Codecs whose decoders are included in the program. */
const bundledCodecs = ['mp3', 'opus', 'vorbis'];

async function canDecode(config: AudioDecoderConfig): Promise<boolean> {
  const { codec, sampleRate, description } = config;
  const isDamaged = !(sampleRate >= 1 && sampleRate < 2 ** 32) || (codec === 'vorbis' && !description);
  if (isDamaged) return false;
  if (bundledCodecs.includes(codec) || describePcmCodec(codec)) return true;
  if (typeof AudioDecoder === 'undefined') return false;
  // FLAC never finishes there, and mono crashes the page. `decodeAudioData` works.
  if (isWebKitOnLinux && (codec === 'flac' || config.numberOfChannels === 1)) return false;
  // Rejects if a damaged header contains impossible values.
  const answer = await AudioDecoder.isConfigSupported(config).catch(() => null);
  return answer?.supported === true;
}

/** The progress and flaws of a file while it is read. */
class ReadingState implements ReadingWatcher {
  end = 0;
  flaws = { isTruncated: false, isDamaged: false };

  onRead(end: number): void {
    this.end = end;
  }

  onDamage(): void {
    this.flaws.isDamaged = true;
  }

  onTruncated(): void {
    this.flaws.isTruncated = true;
  }
}

/**
 * The length of a run in seconds. A run takes a few hundredths of a second to decode, and little memory. Much shorter
 * ones consist mostly of pre-roll.
 */
const maxRunSeconds = 20;
const minRunSeconds = 3;

async function chooseRunSeconds(file: Blob): Promise<number> {
  const read = (start: number, end: number) => readBytes(file, start, end);
  const { duration } = await probeAudioFile(file.size, read).catch((): Partial<ProbedAudio> => ({}));
  return duration ? Math.max(minRunSeconds, balancedPieceSize(duration, maxRunSeconds)) : maxRunSeconds;
}

async function readTrackPieces(
  file: Blob,
  track: InputAudioTrack,
  config: AudioDecoderConfig,
  reading: ReadingState,
  emit: EmitPiece,
): Promise<StreamTiming> {
  let last: Packet | null = null;
  /** The time of the first packet, if the start of the audio is lost. */
  let resumedAt: number | null = null;
  const step = config.codec === 'mp3' ? mp3DecoderPeriod : 1;
  const runs = readRuns(readPackets(file, track, reading), await chooseRunSeconds(file), step);
  for await (const { preRoll, packets, gap, followsDamage } of runs) {
    if (!last && followsDamage) resumedAt = packets[0].timestamp;
    last = packets[packets.length - 1];
    const run = serializeRun([...preRoll, ...packets]);
    await emit({
      piece: { kind: 'packets', config, run, preRollPackets: preRoll.length },
      gap,
      followsDamage,
      duration: durationOf(packets),
      fraction: reading.end / file.size,
    });
  }
  const length = last && (await readDeclaredDuration(file, track, last).catch((): DeclaredDuration => ({})));
  return { start: resumedAt ?? (await findStart(track, config)), length: length ?? {}, ...reading.flaws };
}

/**
 * Returns the start of the first packet in seconds. Negative: encoder delay. A late start only counts relative to
 * video, since recordings of broadcasts continue the timestamps of the sender.
 */
async function findStart(
  track: InputAudioTrack,
  { codec, description }: AudioDecoderConfig,
): Promise<number> {
  const first = await new EncodedPacketSink(track).getFirstPacket();
  if (!first) return 0;
  // The first Vorbis packet produces no output.
  const silence = codec === 'vorbis' ? first.duration : 0;
  const start = first.timestamp + silence;
  if (start > 0) {
    const video = await track.input.getPrimaryVideoTrack();
    return (video ? Math.max(0, start - (await video.getFirstTimestamp())) : 0) - silence;
  }
  if (codec !== 'opus' || !description) return first.timestamp;
  // Some files round timestamps to milliseconds.
  const exactStart = -opusPreSkip(description as Uint8Array) / opusRate;
  return Math.abs(start - exactStart) < timingTolerance ? exactStart : start;
}

/** Returns the sample format. Lossy formats have no bit depth and count as 16-bit. */
function describeSamples(config: AudioDecoderConfig | null | undefined) {
  const pcm = config && describePcmCodec(config.codec);
  const flac =
    config?.codec === 'flac' && readFlacInfo((config.description ?? new Uint8Array()) as Uint8Array);
  if (flac) return { bitDepth: flac.bitDepth, float: false, lossless: true };
  return pcm ? { ...pcm, lossless: true } : { bitDepth: 16, float: false, lossless: false };
}
