import type { MixClip } from './graph';
import type { PackedTrack } from './packed-graph';
import { panGain } from './pan';
import { surroundMatrix } from './surround';

/** One wire: channel `from` is added to channel `to`. */
export interface Wire {
  from: number;
  to: number;
  gain: number;
}

/** How the channels of one signal feed the channels of another. */
export type Patch = readonly Wire[];

const half = Math.SQRT1_2;

/** Each channel into the one of the same number. */
function straightPatch(channels: number): Patch {
  return Array.from({ length: channels }, (_, channel) => ({ from: channel, to: channel, gain: 1 }));
}

/** 5.1 heard in stereo: the centre on both sides, the surrounds on their own, no LFE. */
export const foldToStereo: Patch = [
  { from: 0, to: 0, gain: 1 },
  { from: 1, to: 1, gain: 1 },
  { from: 2, to: 0, gain: half },
  { from: 2, to: 1, gain: half },
  { from: 4, to: 0, gain: half },
  { from: 5, to: 1, gain: half },
];

/** A file of 5.1 or more channels heard in stereo. Further ones, such as the sides of 7.1, go left and right in turn. */
export function foldFile(channels: number): Patch {
  const further = Array.from({ length: channels - 6 }, (_, i) => ({ from: 6 + i, to: i % 2, gain: half }));
  return [...foldToStereo, ...further];
}

/** A clip's source channels into the 2 or 6 channels of its track. */
export function clipPatch(
  { channels, mono }: Pick<MixClip, 'channels' | 'mono'>,
  trackChannels: number,
): Patch {
  if (trackChannels === 6) {
    if (channels === 1) return [{ from: 0, to: 2, gain: 1 }];
    return straightPatch(channels >= 6 ? 6 : 2);
  }
  if (channels === 1) return crossPatch([[1, 1]]);
  if (channels >= 6) return mono ? foldFile(channels).flatMap(toBothSides) : foldFile(channels);
  if (mono) return crossPatch([[0.5, 0.5], [0.5, 0.5]]); // biome-ignore format: a matrix
  return straightPatch(2);
}

function toBothSides({ from, gain }: Wire): Patch {
  return [0, 1].map((to) => ({ from, to, gain: gain / 2 }));
}

/** A track into the bus or master it feeds. In a 5.1 one, `surround` places the sound of a stereo track. */
export function outputPatch(track: PackedTrack, channels: number, targetChannels: number): Patch {
  if (channels === targetChannels) return straightPatch(channels);
  if (channels === 6) return foldToStereo;
  if (!track.monoIn) return crossPatch(surroundMatrix(track.surround ?? {}, 2));
  const [row] = surroundMatrix(track.surround ?? {}, 1);
  const halved = row.map((gain) => gain / 2);
  return crossPatch([halved, halved]);
}

/** A send feeds the two sides of its bus, panned. */
export function sendPatch(gain: number, pan: number, panLaw: number): Patch {
  return crossPatch([[gain * panGain(pan, panLaw)], [0, gain * panGain(-pan, panLaw)]]);
}

/** A 5.1 track sends what it has: all of it to a 5.1 bus, and a fold to the others. */
export function surroundSendPatch(gain: number, targetChannels: number): Patch {
  const patch = targetChannels === 6 ? straightPatch(6) : foldToStereo;
  return patch.map((wire) => ({ ...wire, gain: wire.gain * gain }));
}

/** The patch that a matrix describes: one row of gains for each channel that comes in. */
function crossPatch(rows: readonly (readonly number[])[]): Patch {
  return rows.flatMap((row, from) =>
    row.map((gain, to) => ({ from, to, gain })).filter(({ gain }) => gain !== 0),
  );
}
