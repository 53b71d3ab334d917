import {
  ADTS,
  BlobSource,
  type EncodedPacket,
  EncodedPacketSink,
  FLAC,
  Input,
  type InputAudioTrack,
  MATROSKA,
  MP3,
  MP4,
  OGG,
  QTFF,
  WEBM,
} from 'mediabunny';
import { padDamage } from '../formats/matroska-damage';
import { splitAtDamage } from '../formats/ogg-damage';
import { opusPreSkip } from '../formats/opus-head';
import { openMpegStream, readMpegPackets } from './mpeg-stream';
import { readOpusPackets } from './opus-stream';
import { excludeGaps } from './packet-gaps';
import type { PacketBatch, ReadingWatcher } from './packet-run';
import { describePcmCodec } from './pcm-packets';

const formats = [MP4, QTFF, MATROSKA, WEBM, OGG, MP3, FLAC, ADTS];

/** Whether a file has a video track, but no audio track. */
export async function isVideoWithoutAudio(file: Blob): Promise<boolean> {
  const tracks = await new Input({ source: new BlobSource(file), formats }).getTracks().catch(() => []);
  return tracks.some((track) => track.isVideoTrack()) && !tracks.some((track) => track.isAudioTrack());
}

/** Opens the first audio track of a file. Null: none. */
export async function openTrack(file: Blob, watcher: ReadingWatcher): Promise<InputAudioTrack | null> {
  const source = new BlobSource(file);
  source.onread = (_, end) => watcher.onRead(end);
  return new Input({ source, formats }).getPrimaryAudioTrack().catch(() => null);
}

/** Demuxes the first audio track of a file, and continues after damage. */
export async function* readPackets(
  file: Blob,
  track: InputAudioTrack,
  watcher: ReadingWatcher,
): AsyncGenerator<PacketBatch> {
  const format = await track.input.getFormat();
  const config = await track.getDecoderConfig();
  const mpeg = format === MP3 || format === ADTS ? await openMpegStream(file) : null;
  if (mpeg) {
    yield* readMpegPackets(file, mpeg, await track.getFirstTimestamp(), watcher);
  } else if (format === OGG && config?.codec === 'opus') {
    yield* readOpusPackets(file, opusPreSkip(config.description as Uint8Array), watcher);
  } else if (format === OGG) {
    for (const [i, sound] of (await splitAtDamage(file, watcher)).entries()) {
      const part = await openTrack(sound, watcher);
      if (part) yield* readTrack(part, watcher, i > 0);
    }
  } else if (format === MATROSKA || format === WEBM) {
    const padded = await padDamage(file, watcher);
    const sound = padded === file ? track : await openTrack(padded, watcher);
    if (sound) yield* readTrack(sound, watcher);
  } else {
    yield* readTrack(track, watcher);
  }
}

const batchPackets = 256;

/** Demuxes an undamaged track. */
async function* readTrack(
  track: InputAudioTrack,
  watcher: ReadingWatcher,
  followsDamage = false,
): AsyncGenerator<PacketBatch> {
  const format = await track.input.getFormat();
  const codec = (await track.getCodec()) ?? '';
  const sampleRate = await track.getSampleRate();
  const hasStartTimesOnly = [MP4, QTFF, MATROSKA, WEBM].includes(format) && !describePcmCodec(codec);
  const sink = new EncodedPacketSink(track);
  let isResumed = followsDamage;
  let packets: EncodedPacket[] = [];
  const takeBatch = (count: number): PacketBatch => {
    const taken = hasStartTimesOnly
      ? excludeGaps(packets, count, codec, sampleRate)
      : packets.slice(0, count);
    const batch = { packets: taken, followsDamage: isResumed };
    packets = packets.slice(count);
    isResumed = false;
    return batch;
  };
  try {
    for (let packet = await sink.getFirstPacket(); packet; packet = await sink.getNextPacket(packet)) {
      packets.push(packet);
      if (packets.length === 2 * batchPackets) yield takeBatch(batchPackets);
    }
    const isMp4 = format === MP4 || format === QTFF;
    const last = packets.at(-1);
    if (isMp4 && last && (await isCutOff(track, last))) watcher.onTruncated();
  } catch {
    watcher.onTruncated();
  }
  if (packets.length > 0) yield takeBatch(packets.length);
}

/** Whether an MP4 file ends before packets that it describes. `lastRead` is the last packet of the audio track. */
async function isCutOff(track: InputAudioTrack, lastRead: EncodedPacket): Promise<boolean> {
  const options = { metadataOnly: true };
  const last = await new EncodedPacketSink(track).getPacket(Number.POSITIVE_INFINITY, options);
  if (!last || last.timestamp < lastRead.timestamp) return true;
  // The header of a recording in fragments declares a shorter duration, or none. If such a recording ends within a
  // fragment, its end is missing, even if the audio of that fragment is complete.
  const declaredEnd = (await track.getDurationFromMetadata()) ?? 0;
  if (declaredEnd > lastRead.timestamp) return false;
  for (const video of await track.input.getVideoTracks()) {
    const sink = new EncodedPacketSink(video);
    const isEmpty = !(await sink.getFirstPacket(options));
    if (!isEmpty && !(await sink.getPacket(Number.POSITIVE_INFINITY, options))) return true;
  }
  return false;
}
