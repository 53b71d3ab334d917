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
import type { NextStretch } from '../formats/stretches';
import { durationOf, mp3Step, type PacketRun, warmUpOf } from './packet-run';

const formats = [MP4, QTFF, MATROSKA, WEBM, OGG, MP3, FLAC, ADTS];

/** The first sound track of a file, or null without one. `onRead` hears how many bytes have been read. */
export async function openTrack(
  file: Blob,
  onRead: (bytes: number) => void = () => {},
): Promise<InputAudioTrack | null> {
  const source = new BlobSource(file);
  source.onread = (_, end) => onRead(end);
  return new Input({ source, formats }).getPrimaryAudioTrack().catch(() => null);
}

export interface TimedRun {
  /** Never empty. */
  readonly packets: readonly EncodedPacket[];
  /** Those right before it, for the decoder to warm up. */
  readonly before: PacketRun;
  /** Seconds without any packet before it. */
  readonly gap: number;
  /** Whether a damaged place lies before it. */
  readonly isResumed: boolean;
}

/** In seconds. A run takes a few hundredths of one to decode, and little memory. */
const longestRun = 20;

/** Recorders stamp packets a little early or late. Only more than this is a gap, and more than the other a mistake. */
const shortestGap = 0.1;
const longestGap = 3600;

/**
 * The packets of a track, and of what follows behind its damaged places. `onBreak` hears of a place behind which no
 * more can be read.
 */
export async function* readRuns(
  track: InputAudioTrack,
  next: NextStretch,
  onBreak: () => void,
): AsyncGenerator<TimedRun> {
  const step = (await track.getCodec()) === 'mp3' ? mp3Step : 1;
  let packets: EncodedPacket[] = [];
  let start: Omit<TimedRun, 'packets'> = { before: [], gap: 0, isResumed: false };
  for await (const { packets: batch, isResumed: isBatchResumed } of readBatches(track, next, onBreak)) {
    for (const packet of batch) {
      const isResumed = isBatchResumed && packet === batch[0];
      if (packets.length > 0) {
        const last = packets[packets.length - 1];
        const pause = packet.timestamp - last.timestamp - last.duration;
        const isGap = pause > (isResumed ? 0 : shortestGap) && pause < longestGap;
        const isLong = durationOf(packets) >= longestRun && packets.length % step === 0;
        if (isGap || isResumed || isLong) {
          yield { packets, ...start };
          const before = isGap || isResumed ? [] : warmUpOf(packets, step);
          start = { before, gap: isGap ? pause : 0, isResumed };
          packets = [];
        }
      }
      packets.push(packet);
    }
  }
  if (packets.length > 0) yield { packets, ...start };
}

/** So many packets are handed on at a time: to hand on each by itself takes longer than reading it. */
const batchPackets = 256;

/** Matroska files tell only where packets begin, so that the last one before a gap seems to last through it. */
async function* readTrack(track: InputAudioTrack, onBreak: () => void): AsyncGenerator<EncodedPacket[]> {
  const format = await track.input.getFormat();
  const isStampedOnly =
    (format === MATROSKA || format === WEBM) && !(await track.getCodec())?.startsWith('pcm');
  const sink = new EncodedPacketSink(track);
  let usual = Number.POSITIVE_INFINITY;
  let batch: EncodedPacket[] = [];
  try {
    for (let packet = await sink.getFirstPacket(); packet; packet = await sink.getNextPacket(packet)) {
      const seemsLong = isStampedOnly && packet.duration > usual + shortestGap;
      if (!seemsLong) usual = packet.duration;
      batch.push(seemsLong ? packet.clone({ duration: usual }) : packet);
      if (batch.length < batchPackets) continue;
      yield batch;
      batch = [];
    }
  } catch {
    onBreak();
  }
  if (batch.length > 0) yield batch;
}

async function* readBatches(
  first: InputAudioTrack,
  next: NextStretch,
  onBreak: () => void,
): AsyncGenerator<{ packets: readonly EncodedPacket[]; isResumed: boolean }> {
  const fileStart = await first.getFirstTimestamp();
  let track: InputAudioTrack | null = first;
  let shift = 0;
  for (let isResumed = false; ; isResumed = true) {
    let read = 0;
    let lastBytes = 0;
    for await (const packets of track ? readTrack(track, onBreak) : []) {
      yield {
        packets:
          shift === 0
            ? packets
            : packets.map((packet) => packet.clone({ timestamp: packet.timestamp + shift })),
        isResumed: isResumed && read === 0,
      };
      for (const { byteLength } of packets) {
        read += byteLength;
        lastBytes = byteLength;
      }
    }
    const stretch = await next(read - lastBytes);
    if (!stretch) return;
    track = await openTrack(stretch.file);
    shift =
      stretch.start === null || !track ? 0 : fileStart + stretch.start - (await track.getFirstTimestamp());
  }
}
