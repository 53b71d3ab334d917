import { silentVolume } from '../session/records';

/** The maximum volume of a track in dB. */
export const maxVolume = 15;

/** The taper of volume faders: dB and positions, from 0 at the bottom to 1 at the top. Interpolated linearly. */
const faderCurve: readonly (readonly [db: number, position: number])[] = [
  [silentVolume, 0],
  [-60, 0.02],
  [-40, 0.12],
  [-30, 0.22],
  [-20, 0.36],
  [-10, 0.56],
  [-5, 0.67],
  [0, 0.78],
  [5, 0.87],
  [10, 0.94],
  [maxVolume, 1],
];

export function faderDbToPosition(db: number): number {
  // The negated comparison also handles NaN as silence.
  if (!(db > silentVolume)) return 0;
  if (db >= maxVolume) return 1;
  const above = faderCurve.findIndex(([rowDb]) => rowDb >= db);
  const [[lowDb, low], [highDb, high]] = [faderCurve[above - 1], faderCurve[above]];
  return low + ((db - lowDb) / (highDb - lowDb)) * (high - low);
}

export function faderPositionToDb(position: number): number {
  if (position <= 0) return silentVolume;
  if (position >= 1) return maxVolume;
  const above = faderCurve.findIndex(([, rowPosition]) => rowPosition >= position);
  const [[lowDb, low], [highDb, high]] = [faderCurve[above - 1], faderCurve[above]];
  return lowDb + ((position - low) / (high - low)) * (highDb - lowDb);
}

/** The scale of knobs and envelopes, with 0 dB in the middle. */
export function knobDbToPosition(db: number): number {
  if (db >= 0) return 0.5 + 0.5 * Math.min(1, db / maxVolume);
  return db <= -60 ? 0 : 0.5 * (1 - (-db / 60) ** 0.6);
}

export function knobPositionToDb(position: number): number {
  const p = Math.min(1, Math.max(0, position));
  if (p >= 0.5) return ((p - 0.5) / 0.5) * maxVolume;
  return p <= 0.001 ? silentVolume : -60 * (1 - p / 0.5) ** (1 / 0.6);
}

/** Converts a pan to a position in an envelope, where left is at the top. */
export function panToPosition(pan: number): number {
  return 0.5 - Math.min(100, Math.max(-100, pan)) / 200;
}

export function positionToPan(position: number): number {
  return Math.min(100, Math.max(-100, (0.5 - position) * 200));
}
