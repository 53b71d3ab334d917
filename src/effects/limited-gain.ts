/** The tolerance for the loudness of limited audio, in LU. */
const toleranceLu = 0.1;

/** The maximum additional gain that compensates for limiting. Higher: the audio is compressed too much. */
export const maxMakeUpDb = 6;

/** The first estimate of the slope, in LU per dB of gain. Heuristic. */
const initialSlope = 0.75;

const maxPasses = 5;

export interface LimitedGain {
  /** In dB. */
  readonly gainDb: number;
  /** The integrated loudness of the limited audio, in LUFS. */
  readonly integrated: number;
}

/**
 * Finds the gain that brings limited audio to a target loudness, by the secant method. Limiting peaks also lowers the
 * loudness, which additional gain compensates. `limit` renders with a gain and returns the resulting loudness; its last
 * call has the final gain.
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
