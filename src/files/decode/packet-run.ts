import type { SoundBlocks } from './sound-blocks';

/** A packet of compressed sound, as files hold it. */
export interface Packet {
  readonly data: Uint8Array;
  /** In seconds. */
  readonly timestamp: number;
  readonly duration: number;
}

/** Packets of a stream in play order, each beginning where the one before ends. */
export type PacketRun = readonly Packet[];

/** Packets as they are read from a file, some at a time: to hand on each by itself takes longer than reading it. */
export interface PacketBatch {
  readonly packets: PacketRun;
  /** Whether a damaged place lies before it. */
  readonly isResumed: boolean;
}

/** Hears how a file is read. */
export interface ReadingWatcher {
  /** The file has been read up to this byte. */
  onRead(end: number): void;
  /** Some of what has been read is damaged or missing. */
  onDamage(): void;
  /** More follows than can be read. */
  onBreak(): void;
}

/** What decodes runs, which may come from anywhere in the stream. */
export interface RunDecoder {
  /** `before` are packets right before the run, from which the decoder only learns. */
  decode(before: PacketRun, packets: PacketRun): Promise<DecodedRun>;
}

export interface DecodedRun {
  /** For some streams this is twice the rate that they state; 0 when nothing could be decoded. */
  readonly sampleRate: number;
  readonly sound: SoundBlocks;
  /** Whether some of it could not be decoded, and is silent. */
  readonly damaged: boolean;
}

/** In seconds. For runs that are not empty. */
export function durationOf(packets: PacketRun): number {
  const last = packets[packets.length - 1];
  return last.timestamp + last.duration - packets[0].timestamp;
}

/** A run in one piece, for another thread. */
export interface PackedRun {
  readonly bytes: Uint8Array<ArrayBuffer>;
  /** For each packet its size in bytes, its time stamp and its duration. */
  readonly table: Float64Array<ArrayBuffer>;
}

const columns = 3;

export function packRun(packets: PacketRun): PackedRun {
  const bytes = new Uint8Array(packets.reduce((sum, { data }) => sum + data.length, 0));
  const table = new Float64Array(packets.length * columns);
  let at = 0;
  for (const [i, { data, timestamp, duration }] of packets.entries()) {
    bytes.set(data, at);
    table.set([data.length, timestamp, duration], i * columns);
    at += data.length;
  }
  return { bytes, table };
}

export function unpackRun({ bytes, table }: PackedRun): PacketRun {
  let at = 0;
  return Array.from({ length: table.length / columns }, (_, i) => {
    const [size, timestamp, duration] = table.subarray(i * columns, (i + 1) * columns);
    at += size;
    return { data: bytes.subarray(at - size, at), timestamp, duration };
  });
}

/** In seconds: less than all but the shortest packets last, and more than rounded time stamps are off. */
export const timingTolerance = 0.005;

/** In seconds. Recorders stamp packets a little early or late, and only more than this is a gap. */
export const shortestGap = 0.1;

/** What a decoder must have heard to give what it would give after all that came before, in seconds. */
const warmUpSeconds = 1;

/**
 * An MP3 decoder's filters come back to where they were after so many packets. Only one that starts at a multiple of them
 * gives the very samples of one pass over the stream; others differ in the last bit.
 */
export const mp3Step = 8;

/** The packets at the end of a run that the decoder of the next one is to hear, a multiple of `step` of them. */
export function warmUpOf(packets: PacketRun, step = 1): PacketRun {
  const end = packets.at(-1)?.timestamp ?? 0;
  const count = packets.length - packets.findIndex(({ timestamp }) => timestamp > end - warmUpSeconds);
  return packets.slice(-Math.ceil(count / step) * step);
}
