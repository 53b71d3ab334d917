/**
 * The coefficients of the whitening filter (linear prediction error filter) for an autocorrelation, by the
 * Levinson-Durbin recursion.
 */
export function whiteningFilter(correlation: readonly number[]): number[] {
  let shares: number[] = [];
  let left = correlation[0];
  for (let order = 1; order < correlation.length; order++) {
    const miss = shares.reduce(
      (sum, share, i) => sum + share * correlation[order - 1 - i],
      correlation[order],
    );
    const reflection = -miss / left;
    shares = [...shares.map((share, i) => share + reflection * shares[shares.length - 1 - i]), reflection];
    left *= 1 - reflection ** 2;
  }
  return shares;
}
