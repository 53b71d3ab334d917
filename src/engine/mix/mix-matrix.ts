import type { MixClip, MixSend } from './graph';
import type { PackedTrack } from './packed-graph';
import { panGain } from './pan';
import { surroundMatrix } from './surround';

/** One gain: channel `from` is added to channel `to`. */
export interface MatrixGain {
  from: number;
  to: number;
  gain: number;
}

/** A sparse mixing matrix from the channels of one signal to those of another. */
export type MixMatrix = readonly MatrixGain[];

const halfPower = Math.SQRT1_2;

/** The identity matrix. */
function identityMatrix(channels: number): MixMatrix {
  return Array.from({ length: channels }, (_, channel) => ({ from: channel, to: channel, gain: 1 }));
}

/** The stereo downmix of 5.1: the centre on both sides and each surround on its own, at -3 dB, without the LFE. */
export const stereoDownmix: MixMatrix = [
  { from: 0, to: 0, gain: 1 },
  { from: 1, to: 1, gain: 1 },
  { from: 2, to: 0, gain: halfPower },
  { from: 2, to: 1, gain: halfPower },
  { from: 4, to: 0, gain: halfPower },
  { from: 5, to: 1, gain: halfPower },
];

/**
 * The stereo downmix of a file with six or more channels. Channels beyond 5.1, such as the sides of 7.1, go left and
 * right alternately.
 */
export function fileDownmix(channels: number): MixMatrix {
  const extraChannels = Array.from({ length: channels - 6 }, (_, i) => ({
    from: 6 + i,
    to: i % 2,
    gain: halfPower,
  }));
  return [...stereoDownmix, ...extraChannels];
}

/** The matrix from a clip's source to the 2 or 6 channels of its track. */
export function clipMatrix(
  { channels, mono }: Pick<MixClip, 'channels' | 'mono'>,
  trackChannels: number,
): MixMatrix {
  if (trackChannels === 6) {
    if (channels === 1) return [{ from: 0, to: 2, gain: 1 }];
    return identityMatrix(channels >= 6 ? 6 : 2);
  }
  if (channels === 1) return fromRows([[1, 1]]);
  if (channels >= 6) return mono ? fileDownmix(channels).flatMap(toBothSides) : fileDownmix(channels);
  if (mono) return fromRows([[0.5, 0.5], [0.5, 0.5]]); // biome-ignore format: a matrix
  return identityMatrix(2);
}

function toBothSides({ from, gain }: MatrixGain): MixMatrix {
  return [0, 1].map((to) => ({ from, to, gain: gain / 2 }));
}

/** The matrix from a track to its bus or the master. The surround panner places stereo tracks in a 5.1 mix. */
export function outputMatrix(track: PackedTrack, channels: number, targetChannels: number): MixMatrix {
  if (channels === targetChannels) return identityMatrix(channels);
  if (channels === 6) return stereoDownmix;
  if (!track.monoIn) return fromRows(surroundMatrix(track.surround ?? {}, 2));
  const [row] = surroundMatrix(track.surround ?? {}, 1);
  const halved = row.map((gain) => gain / 2);
  return fromRows([halved, halved]);
}

/** The matrix of a send. The pan has no effect from a 5.1 track to a 5.1 bus. */
export function sendMatrix(
  { gain, pan }: MixSend,
  channels: number,
  targetChannels: number,
  panLaw: number,
): MixMatrix {
  if (channels === 6 && targetChannels === 6) return identityMatrix(6).map((entry) => ({ ...entry, gain }));
  const sides = [gain * panGain(pan, panLaw), gain * panGain(-pan, panLaw)];
  const matrix = channels === 6 ? stereoDownmix : identityMatrix(2);
  return matrix.map((entry) => ({ ...entry, gain: entry.gain * sides[entry.to] }));
}

/** Converts a dense matrix: one row of gains per input channel. */
function fromRows(rows: readonly (readonly number[])[]): MixMatrix {
  return rows.flatMap((row, from) =>
    row.map((gain, to) => ({ from, to, gain })).filter(({ gain }) => gain !== 0),
  );
}
