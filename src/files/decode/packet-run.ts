import type { BlockCollector } from './block-collector';

/** A packet of compressed audio. */
export interface Packet {
  readonly data: Uint8Array;
  /** In seconds. */
  readonly timestamp: number;
  readonly duration: number;
}

/** Consecutive packets of a stream. */
export type PacketRun = readonly Packet[];

/** A batch of packets from a demuxer. Yielding each packet separately would take longer than reading it. */
export interface PacketBatch {
  readonly packets: PacketRun;
  /** Whether the data before it is damaged. */
  readonly followsDamage: boolean;
}

/** Gets the progress and the flaws of a file while it is demuxed. */
export interface ReadingWatcher {
  /** The file has been read up to byte `end`. */
  onRead(end: number): void;
  /** Data is damaged or missing. */
  onDamage(): void;
  /** The rest of the file can't be read. */
  onTruncated(): void;
}

/** Decodes runs from any position of the stream. */
export interface RunDecoder {
  /** `preRoll` contains the packets before the run, whose output is discarded. */
  decode(preRoll: PacketRun, packets: PacketRun): Promise<DecodedRun>;
}

export interface DecodedRun {
  /** May be twice the declared rate (HE-AAC). 0: nothing could be decoded. */
  readonly sampleRate: number;
  readonly blocks: BlockCollector;
  /** Whether a part could not be decoded and is silent. */
  readonly damaged: boolean;
}

/** Returns the duration of a non-empty run in seconds. */
export function durationOf(packets: PacketRun): number {
  const last = packets[packets.length - 1];
  return last.timestamp + last.duration - packets[0].timestamp;
}

/** A run in two arrays, for transfer to another thread. */
export interface SerializedRun {
  readonly bytes: Uint8Array<ArrayBuffer>;
  /** The size in bytes, timestamp and duration of each packet. */
  readonly table: Float64Array<ArrayBuffer>;
}

const columns = 3;

export function serializeRun(packets: PacketRun): SerializedRun {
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

export function deserializeRun({ bytes, table }: SerializedRun): PacketRun {
  let at = 0;
  return Array.from({ length: table.length / columns }, (_, i) => {
    const [size, timestamp, duration] = table.subarray(i * columns, (i + 1) * columns);
    at += size;
    return { data: bytes.subarray(at - size, at), timestamp, duration };
  });
}

/** In seconds. Larger than the error of rounded timestamps, and shorter than nearly all packets. */
export const timingTolerance = 0.005;

/** In seconds. Shorter gaps are errors in the timestamps of recorders. */
export const minGapSeconds = 0.1;

/** The pre-roll after which a decoder gives the same output as in one pass, in seconds. */
const preRollSeconds = 1;

/**
 * The minimum for MP3. Silence at low sample rates consists mostly of headers, and hardly fills the bit reservoir: at
 * worst, packets of 24 bytes with a checksum contain 1 byte of main data, and the reservoir has 255.
 */
const minMp3PreRollBytes = 6144;

/**
 * The position of an MP3 decoder's filters repeats after this number of packets. Only runs that start at a multiple
 * give exactly the same samples as one pass. Others differ in the last bit.
 */
export const mp3DecoderPeriod = 8;

/**
 * Returns the packets at the end of a run that prime the decoder of the next one. Their number is a multiple of `step`.
 */
export function decoderPreRoll(packets: PacketRun, step = 1): PacketRun {
  const end = packets.at(-1)?.timestamp ?? 0;
  const minBytes = step === mp3DecoderPeriod ? minMp3PreRollBytes : 0;
  let count = 0;
  for (let bytes = 0; count < packets.length; count++) {
    const { timestamp, data } = packets[packets.length - 1 - count];
    if (timestamp <= end - preRollSeconds && bytes >= minBytes) break;
    bytes += data.length;
  }
  return packets.slice(-Math.ceil(count / step) * step);
}
