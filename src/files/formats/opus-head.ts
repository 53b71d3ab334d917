import { dbToGain } from '../../core/decibels';
import { viewOf } from './bytes';
import { sortXiphChannels } from './xiph-channels';

/** Opus counts at this rate, whatever rate the recording had. */
export const opusRate = 48000;

const preSkipAt = 10;

/** Frames that the encoder put before the sound, from the header that describes an Opus stream. */
export function opusPreSkip(head: Uint8Array): number {
  return viewOf(head).getUint16(preSkipAt, true);
}

/** How long each kind of Opus frame is, at that rate. */
const frameLengths = [
  ...Array(3).fill([480, 960, 1920, 2880]),
  ...Array(2).fill([480, 960]),
  ...Array(4).fill([120, 240, 480, 960]),
].flat();

/** How many frames of sound a packet holds, as its first bytes tell. */
export function opusPacketFrames(packet: Uint8Array): number {
  const count = [1, 2, 2, packet[1] & 63][packet[0] & 3];
  return count * frameLengths[packet[0] >> 3];
}

const gainAt = 16;
const familyAt = 18;

/** What a decoder must know of an Opus stream. */
export interface OpusLayout {
  readonly channels: number;
  /** Which streams a file of several channels is made of, and which channel each of them gives. */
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

/** The factor by which the sound is to be made louder, which is stored in 256ths of a decibel. */
export function opusGain(head: Uint8Array): number {
  return dbToGain(viewOf(head).getInt16(gainAt, true) / 256);
}
