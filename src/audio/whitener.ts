/**
 * The filter that whitens what has this autocorrelation, by Levinson's recursion: the shares of the last samples that
 * leave of each one, added to it, only what they cannot tell.
 */
export function whitenerOf(correlation: readonly number[]): number[] {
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
