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
import { opusPacketFrames, opusPreSkip, opusRate } from '../formats/opus-head';
import { openMpegStream, readMpegPackets } from './mpeg-stream';
import { readOpusPackets } from './opus-stream';
import { minGapSeconds, type PacketBatch, type ReadingWatcher } from './packet-run';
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

const aacPacketFrames = 1024;

/** In seconds. Packets that were written at once are closer, and short blocks of Vorbis are longer. */
const maxBurstSpacing = 0.0015;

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
    const checked = hasStartTimesOnly ? excludeGaps(packets, codec, sampleRate) : packets;
    const batch = { packets: checked.slice(0, count), followsDamage: isResumed };
    packets = packets.slice(count);
    isResumed = false;
    return batch;
  };
  try {
    for (let packet = await sink.getFirstPacket(); packet; packet = await sink.getNextPacket(packet)) {
      packets.push(packet);
      if (packets.length === 2 * batchPackets) yield takeBatch(batchPackets);
    }
  } catch {
    watcher.onTruncated();
  }
  if (packets.length > 0) yield takeBatch(packets.length);
}

/**
 * In MP4 and Matroska files, packets last until the next one starts, so one before a gap includes the gap. Subtracts it.
 * A recorder that was late writes many packets at once, so only the delay that remains after them is a gap.
 */
function excludeGaps(packets: readonly EncodedPacket[], codec: string, sampleRate: number): EncodedPacket[] {
  const durations = packets.map(({ duration }) => duration).sort((a, b) => a - b);
  const median = durations[durations.length >> 1];
  // Recorders that write several packets at once give most of them no duration. HE-AAC packets are twice as long.
  const aacDuration = aacPacketFrames / sampleRate;
  const typical = codec === 'aac' ? Math.max(1, Math.round(median / aacDuration)) * aacDuration : median;
  const audioDuration = ({ data, duration }: EncodedPacket) => {
    if (codec === 'opus') return opusPacketFrames(data) / opusRate;
    const isVorbisBlock = codec === 'vorbis' && duration > maxBurstSpacing;
    return isVorbisBlock ? Math.min(duration, typical) : typical;
  };
  /** The end of the packets that were written at once. Their timestamps may be those of the first one. */
  let burstEnd = 0;
  return packets.map((packet, i) => {
    const { timestamp, duration } = packet;
    // In Matroska files, the last packet of a cluster may have a duration without the gap.
    const nextStart = packets[i + 1]?.timestamp ?? timestamp + duration;
    const ownDuration = audioDuration(packet);
    const isInBurst = timestamp - packets[i - 1]?.timestamp < maxBurstSpacing;
    burstEnd = (isInBurst ? burstEnd : timestamp) + ownDuration;
    let end = timestamp + ownDuration;
    const pause = nextStart - end;
    if (pause <= minGapSeconds) return packet;
    let delay = nextStart - burstEnd;
    for (const later of packets.slice(i + 1)) {
      delay = Math.min(delay, later.timestamp - end);
      end += audioDuration(later);
    }
    if (delay <= minGapSeconds) return packet.clone({ duration: nextStart - timestamp });
    // Differences of less than a packet are errors in the timestamps.
    const gap = pause - delay < ownDuration ? pause : delay;
    return packet.clone({ duration: nextStart - timestamp - gap });
  });
}
