import { cornerAt } from './sections';

/** Keeps the gains of neighbours from growing against each other. */
const regularization = 0.005;
const maxSweeps = 60;
/** dB. The gains have arrived when none moves further in a sweep. */
const convergenceDb = 0.001;

/**
 * The gains that the sections of a graphic equalizer need for their sum to follow the sliders, since every
 * section lifts its neighbours too. They reach 6 dB further than the sliders at most, and never beyond 36 dB:
 * where that is too little, the response comes as close as it can.
 */
export function correctGraphicEqGains(
  sliders: readonly number[],
  frequencies: readonly number[],
  q: number,
  rate: number,
): number[] {
  const count = usableBands(frequencies, rate);
  const corners = frequencies.slice(0, count).map((frequency) => cornerAt(rate, frequency, q));
  /** What the sections don't bring yet at each centre, in dB. */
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
      // A dB more of this gain adds `slope` dB at another centre.
      let gradient = -regularization * gains[e];
      let curvature = regularization;
      row.forEach((distance, n) => {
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

/** Bands too close to the end of the spectrum have no section. */
export function usableBands(frequencies: readonly number[], rate: number): number {
  const count = frequencies.findIndex((frequency) => frequency > 0.46 * rate);
  return count < 0 ? frequencies.length : count;
}

/** What a proportional bell adds, in dB, at a `distance` of 0 for its centre and 1 where half of it is left. */
function bellGainDb(gain: number, distance: number): number {
  const power = 10 ** (Math.abs(gain) / 10);
  return Math.sign(gain) * 10 * Math.log10((distance + power) / (distance + 1));
}
