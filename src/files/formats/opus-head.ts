import { dbToGain } from '../../core/decibels';
import { viewOf } from './bytes';
import { sortXiphChannels } from './xiph-channels';

/** The sample rate of all Opus timing, independent of the original. */
export const opusRate = 48000;

const preSkipAt = 10;

/** Returns the pre-skip of an Opus header: the encoder delay that decoders drop. */
export function opusPreSkip(head: Uint8Array): number {
  return viewOf(head).getUint16(preSkipAt, true);
}

/** Frame lengths at 48 kHz, by the configuration number. */
const frameLengths = [
  ...Array(3).fill([480, 960, 1920, 2880]),
  ...Array(2).fill([480, 960]),
  ...Array(4).fill([120, 240, 480, 960]),
].flat();

/** Returns the length of a packet in frames at 48 kHz. */
export function opusPacketFrames(packet: Uint8Array): number {
  const count = [1, 2, 2, packet[1] & 63][packet[0] & 3];
  return count * frameLengths[packet[0] >> 3];
}

const gainAt = 16;
const familyAt = 18;

/** The decoder configuration of an Opus stream. */
export interface OpusLayout {
  readonly channels: number;
  /** For multichannel files: the number of streams, and the stream channel for each output channel. */
  readonly streamCount?: number;
  readonly coupledStreamCount?: number;
  readonly channelMappingTable?: number[];
}

export function readOpusLayout(head: Uint8Array): OpusLayout {
  const channels = head[9];
  if (!head[familyAt] || head.length < familyAt + 3 + channels) return { channels };
  const [streamCount, coupledStreamCount, ...table] = head.subarray(familyAt + 1);
  const channelMappingTable = [...sortXiphChannels(table.slice(0, channels))];
  return { channels, streamCount, coupledStreamCount, channelMappingTable };
}

/** Returns the output gain as a factor. The header contains it in 1/256 dB. */
export function opusGain(head: Uint8Array): number {
  return dbToGain(viewOf(head).getInt16(gainAt, true) / 256);
}
