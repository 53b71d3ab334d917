/** The settings of the detection: clipping has at least `minRun` samples at `level` or above. */
export interface ClippingSettings {
  readonly level: number;
  readonly minRun: number;
}

/** Samples to read on each side of a block, so that its runs are complete. */
export const clippingContext = 2048;

/** The minimum level of clipped samples, for the peak of the audio and a tolerance in percent. */
export function clippingLevel(peak: number, tolerance: number): number {
  return Math.fround(peak * (1 - tolerance / 100) * 0.99999);
}

/** The clipped runs, as pairs of first sample and length. */
export function findClippedRuns(
  samples: Float32Array,
  { level, minRun }: ClippingSettings,
): Float32Array<ArrayBuffer> {
  const runs: number[] = [];
  for (let start = 0; start < samples.length; start++) {
    if (!(Math.abs(samples[start]) >= level)) continue;
    const side = Math.sign(samples[start]);
    let end = start + 1;
    while (end < samples.length && samples[end] * side >= level) end++;
    if (isClipped(samples, start, end, side, minRun)) runs.push(start, end - start);
    start = end - 1;
  }
  return Float32Array.from(runs);
}

/** The minimum tolerance for a flat top: a 16-bit step and its dither. */
const minTolerance = 2 / 32768;
/**
 * Larger tolerances, relative to the peak, for recorders that add noise. The smaller ones also work for low
 * frequencies, whose unclipped peaks are nearly flat.
 */
const relativeTolerances = [0.002, 0.005, 0.01];
/**
 * The minimum drop beside a flat top, as a multiple of the tolerance. Beside an unclipped peak that is as flat over
 * three samples, the drop is at most 16 times the tolerance.
 */
const minFall = 25;

/**
 * Whether a loud run has a flat top with a sharp edge, as only clipping produces it. Samples of the run beside the flat
 * top are not compared.
 */
function isClipped(samples: Float32Array, start: number, end: number, side: number, minRun: number): boolean {
  let top = 0;
  for (let i = start; i < end; i++) top = Math.max(top, samples[i] * side);
  return [minTolerance, ...relativeTolerances.map((share) => share * top)].some((tolerance) => {
    let length = 0;
    let flatEnd = start;
    for (let i = start, run = 0; i < end; i++) {
      run = samples[i] * side >= top - tolerance ? run + 1 : 0;
      if (run <= length) continue;
      length = run;
      flatEnd = i + 1;
    }
    if (length < minRun) return false;
    const fallsAt = (index: number) => top - (samples[index] ?? 0) * side > minFall * tolerance;
    for (let i = 0; i < length; i++) {
      if (fallsAt(flatEnd + i) || fallsAt(flatEnd - length - 1 - i)) return true;
    }
    return false;
  });
}
