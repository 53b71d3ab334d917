/** The scale of every volume fader: dB against the position, from 0 at the bottom to 1 at the top. */
const faderCurve: readonly (readonly [db: number, position: number])[] = [
  [-96, 0],
  [-60, 0.02],
  [-40, 0.12],
  [-30, 0.22],
  [-20, 0.36],
  [-10, 0.56],
  [-5, 0.67],
  [0, 0.78],
  [5, 0.87],
  [10, 0.94],
  [15, 1],
];

/** Tracks at this level, in dB, and below are silent. */
export const silentDb = -96;
const loudestDb = 15;

export function faderDbToPosition(db: number): number {
  // Written so that what is no number counts as silence.
  if (!(db > silentDb)) return 0;
  if (db >= loudestDb) return 1;
  const above = faderCurve.findIndex(([rowDb]) => rowDb >= db);
  const [[lowDb, low], [highDb, high]] = [faderCurve[above - 1], faderCurve[above]];
  return low + ((db - lowDb) / (highDb - lowDb)) * (high - low);
}

export function faderPositionToDb(position: number): number {
  if (position <= 0) return silentDb;
  if (position >= 1) return loudestDb;
  const above = faderCurve.findIndex(([, rowPosition]) => rowPosition >= position);
  const [[lowDb, low], [highDb, high]] = [faderCurve[above - 1], faderCurve[above]];
  return lowDb + ((position - low) / (high - low)) * (highDb - lowDb);
}
