/** How far from the target limited audio may end, in LU. */
const toleranceLu = 0.1;

/** More than this many dB would only squash it. */
export const maxMakeUpDb = 6;

/** What a dB more of gain brings limited audio, as a rule. */
const initialSlope = 0.75;

const maxPasses = 5;

export interface LimitedGain {
  /** In dB. */
  readonly gainDb: number;
  /** How loud the limited audio is with it, in LUFS. */
  readonly integrated: number;
}

/**
 * Finds the gain that brings audio to a target whose peaks are held down. Limiting takes loudness along with the peaks,
 * so what is missing afterwards is made up for by more gain. `limit` tries a gain and answers how loud that comes out:
 * the last one that it tries is the answer.
 */
export async function findLimitedGain(
  plainGain: number,
  target: number,
  limit: (gainDb: number, pass: number) => Promise<number>,
): Promise<LimitedGain> {
  const maxGain = plainGain + maxMakeUpDb;
  let gainDb = plainGain;
  let previous: LimitedGain | null = null;
  for (let pass = 1; ; pass++) {
    const integrated = await limit(gainDb, pass);
    const missing = target - integrated;
    const isDone = !(Math.abs(missing) > toleranceLu) || (missing > 0 && gainDb === maxGain);
    if (isDone || pass === maxPasses) return { gainDb, integrated };
    const slope: number = previous
      ? (integrated - previous.integrated) / (gainDb - previous.gainDb)
      : initialSlope;
    previous = { gainDb, integrated };
    gainDb = Math.min(maxGain, gainDb + missing / Math.max(0.1, slope));
  }
}
