import { cornerAt } from './sections';

/** Prevents neighbouring bells from compensating each other with large gains. */
const regularization = 0.005;
const maxSweeps = 60;
/** The iteration ends once no gain changes by more than this. */
const convergenceDb = 0.001;

/**
 * Finds the gains with which the overlapping bells of a graphic equalizer add up to its sliders: a regularized least
 * squares fit by coordinate descent. Gains exceed the range of the sliders by at most 6 dB, and are at most 36 dB. If
 * that is not enough, the response is the closest possible one.
 */
export function correctGraphicEqGains(
  sliders: readonly number[],
  frequencies: readonly number[],
  q: number,
  rate: number,
): number[] {
  const count = usableBands(frequencies, rate);
  const corners = frequencies.slice(0, count).map((frequency) => cornerAt(rate, frequency, q));
  /** The residual at each centre, in dB. */
  const residuals = corners.map((_, n) => sliders[n]);
  const low = Math.max(-36, Math.min(0, ...residuals) - 6);
  const high = Math.min(36, Math.max(0, ...residuals) + 6);
  const distances = corners.map((bell) =>
    corners.map(({ cos }) => (cos - bell.cos) ** 2 / (bell.alpha ** 2 * (1 - cos ** 2))),
  );
  const gains = frequencies.map(() => 0);
  for (let sweep = 0, largestStep = Infinity; sweep < maxSweeps && largestStep > convergenceDb; sweep++) {
    largestStep = 0;
    distances.forEach((row, e) => {
      const power = 10 ** (Math.abs(gains[e]) / 10);
      let gradient = -regularization * gains[e];
      let curvature = regularization;
      row.forEach((distance, n) => {
        // The derivative of the level at a centre with respect to this gain.
        const slope = power / (distance + power);
        gradient += slope * residuals[n];
        curvature += slope * slope;
      });
      const gain = Math.min(high, Math.max(low, gains[e] + gradient / curvature));
      row.forEach(
        (distance, n) => (residuals[n] += bellGainDb(gains[e], distance) - bellGainDb(gain, distance)),
      );
      largestStep = Math.max(largestStep, Math.abs(gain - gains[e]));
      gains[e] = gain;
    });
  }
  return gains;
}

/** The number of bands below 0.46 times the sample rate. Others have no filter. */
export function usableBands(frequencies: readonly number[], rate: number): number {
  const count = frequencies.findIndex((frequency) => frequency > 0.46 * rate);
  return count < 0 ? frequencies.length : count;
}

/**
 * The response of a bell of constant Q, in dB. `distance` is 0 at its centre, and 1 at half the power of a large gain.
 */
function bellGainDb(gain: number, distance: number): number {
  const power = 10 ** (Math.abs(gain) / 10);
  return Math.sign(gain) * 10 * Math.log10((distance + power) / (distance + 1));
}
