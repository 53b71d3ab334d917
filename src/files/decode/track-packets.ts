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
import { minGapSeconds, type PacketBatch, type ReadingWatcher } from './packet-run';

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

/**
 * Demuxes an undamaged track. Matroska packets only have a start time, so a packet before a gap seems to include the
 * gap. It gets the duration of the previous packet instead.
 */
async function* readTrack(
  track: InputAudioTrack,
  watcher: ReadingWatcher,
  followsDamage = false,
): AsyncGenerator<PacketBatch> {
  const format = await track.input.getFormat();
  const hasNoDurations =
    (format === MATROSKA || format === WEBM) && !(await track.getCodec())?.startsWith('pcm');
  const sink = new EncodedPacketSink(track);
  let typicalDuration = Number.POSITIVE_INFINITY;
  let batch: PacketBatch & { packets: EncodedPacket[] } = { packets: [], followsDamage };
  try {
    for (let packet = await sink.getFirstPacket(); packet; packet = await sink.getNextPacket(packet)) {
      const includesGap = hasNoDurations && packet.duration > typicalDuration + minGapSeconds;
      if (!includesGap) typicalDuration = packet.duration;
      batch.packets.push(includesGap ? packet.clone({ duration: typicalDuration }) : packet);
      if (batch.packets.length < batchPackets) continue;
      yield batch;
      batch = { packets: [], followsDamage: false };
    }
  } catch {
    watcher.onTruncated();
  }
  if (batch.packets.length > 0) yield batch;
}
