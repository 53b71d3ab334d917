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
import type { SoundFacts, TimedPiece, UndecodedFile } from './file-messages';
import { openFlacStream, readFlacPieces } from './flac-stream';
import type { PlacedSound } from './join-pieces';
import {
  durationOf,
  mp3Step,
  type Packet,
  packRun,
  type ReadingWatcher,
  timingTolerance,
} from './packet-run';
import { readRuns } from './packet-runs';
import { describePcmCodec } from './pcm-packets';
import { evenPiece } from './piece-size';
import { isSilentFilm, openTrack, readPackets } from './track-packets';
import { isWebKitOnLinux } from './webkit-on-linux';

/** Takes a piece over, and answers once there is room for another. */
type GivePiece = (piece: TimedPiece) => Promise<unknown>;

/**
 * Cuts a sound track of a compressed file into pieces that threads decode side by side. Where none could, gives
 * what the browser's own decoder must know.
 */
export async function readCompressedFile(
  stored: Blob,
  name: string,
  give: GivePiece,
): Promise<SoundFacts | UndecodedFile> {
  const hole = await findFirstByte(stored);
  const file = hole < leastHole ? stored : stored.slice(hole);
  const start = await readBytes(file, 0, 4);
  const isOgg = fourCc(start, 0) === 'OggS';
  const reading = new Reading();
  if (file !== stored) reading.onDamage();
  const whole = (isOgg && (await unwrapOggFlac(file, reading))) || file;
  const format = isFlacFile(start) ? 'flac' : fileExtension(name).replace(/^aif$/, 'aiff') || 'audio';
  const flac = await openFlacStream(whole);
  if (flac) {
    const sound = await readFlacPieces(flac, give);
    const meta = await readFileTags(whole);
    return { format, meta, bitDepth: flac.bitDepth, float: false, ...sound, ...reading.flaws };
  }
  const { track, config, others } = await chooseTrack(whole, reading);
  const { lossless, ...kind } = describeSamples(config);
  if (track && config && (await containsNoAudio(whole, track))) {
    const { sampleRate, numberOfChannels: channels } = config;
    const sound = { start: 0, length: {}, isCutOff: false, empty: { sampleRate, channels } };
    return { format, meta: await readFileTags(whole), ...kind, ...sound };
  }
  if (!track || !config || !(await canDecode(config))) {
    const meta = await readFileTags(whole);
    // There is no config for a codec that only some browsers know, such as Apple's lossless one.
    const sampleRate = (await track?.getSampleRate().catch(() => 0)) ?? 0;
    const isSilent = !track && (await isSilentFilm(whole));
    return { format, meta, ...kind, undecoded: true, lossless, sampleRate, isSilentFilm: isSilent };
  }
  const sound = await readTrackPieces(whole, track, config, reading, give);
  // While the last pieces are decoded.
  return { format, meta: await readFileTags(whole), ...kind, ...sound, others };
}

/** No file begins with so many zeros unless its beginning is lost. */
const leastHole = 64;

/** How many zeros a file begins with. */
async function findFirstByte(file: Blob): Promise<number> {
  let at = 0;
  for await (const bytes of readWindows(file, 0, file.size, 2 ** 16)) {
    const first = bytes.findIndex((byte) => byte !== 0);
    if (first >= 0) return at + first;
    at += bytes.length;
  }
  return at;
}

/** The first sound track of a file, unless only another one can be decoded, and how many there are besides. */
async function chooseTrack(file: Blob, reading: Reading) {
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

/** Codecs for which the threads have decoders of their own. */
const ownCodecs = ['mp3', 'opus', 'vorbis'];

async function canDecode(config: AudioDecoderConfig): Promise<boolean> {
  const { codec, sampleRate, description } = config;
  const isDamaged = !(sampleRate >= 1 && sampleRate < 2 ** 32) || (codec === 'vorbis' && !description);
  if (isDamaged) return false;
  if (ownCodecs.includes(codec) || describePcmCodec(codec)) return true;
  if (typeof AudioDecoder === 'undefined') return false;
  // These would never end there, and a single channel crashes the page. The browser's decoder for whole files serves.
  if (isWebKitOnLinux && (codec === 'flac' || config.numberOfChannels === 1)) return false;
  // It throws where a damaged header says what cannot be.
  const answer = await AudioDecoder.isConfigSupported(config).catch(() => null);
  return answer?.supported === true;
}

/** How a file has been read so far. */
class Reading implements ReadingWatcher {
  end = 0;
  flaws = { isCutOff: false, isDamaged: false };

  onRead(end: number): void {
    this.end = end;
  }

  onDamage(): void {
    this.flaws.isDamaged = true;
  }

  onBreak(): void {
    this.flaws.isCutOff = true;
  }
}

/** In seconds. A run takes a few hundredths of one to decode, and little memory. In shorter ones decoders mostly warm up. */
const longestRun = 20;
const shortestRun = 3;

async function chooseRunSeconds(file: Blob): Promise<number> {
  const read = (start: number, end: number) => readBytes(file, start, end);
  const { duration } = await probeAudioFile(file.size, read).catch((): Partial<ProbedAudio> => ({}));
  return duration ? Math.max(shortestRun, evenPiece(duration, longestRun)) : longestRun;
}

async function readTrackPieces(
  file: Blob,
  track: InputAudioTrack,
  config: AudioDecoderConfig,
  reading: Reading,
  give: GivePiece,
): Promise<PlacedSound> {
  let last: Packet | null = null;
  /** Where the sound goes on whose beginning is lost. */
  let resumedAt: number | null = null;
  const step = config.codec === 'mp3' ? mp3Step : 1;
  const runs = readRuns(readPackets(file, track, reading), await chooseRunSeconds(file), step);
  for await (const { before, packets, gap, isResumed } of runs) {
    if (!last && isResumed) resumedAt = packets[0].timestamp;
    last = packets[packets.length - 1];
    const run = packRun([...before, ...packets]);
    await give({
      piece: { kind: 'packets', config, run, warmUp: before.length },
      gap,
      isResumed,
      duration: durationOf(packets),
      fraction: reading.end / file.size,
    });
  }
  const length = last && (await readDeclaredDuration(file, track, last).catch((): DeclaredDuration => ({})));
  return { start: resumedAt ?? (await findStart(track, config)), length: length ?? {}, ...reading.flaws };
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
