/**
 * The coefficients of the whitening filter (linear prediction error filter) for an autocorrelation, by the
 * Levinson-Durbin recursion.
 */
export function whiteningFilter(correlation: readonly number[]): number[] {
  let coefficients: number[] = [];
  let errorPower = correlation[0];
  for (let order = 1; order < correlation.length; order++) {
    const error = coefficients.reduce(
      (sum, coefficient, i) => sum + coefficient * correlation[order - 1 - i],
      correlation[order],
    );
    const reflection = -error / errorPower;
    coefficients = [
      ...coefficients.map(
        (coefficient, i) => coefficient + reflection * coefficients[coefficients.length - 1 - i],
      ),
      reflection,
    ];
    errorPower *= 1 - reflection ** 2;
  }
  return coefficients;
}
