/** How clipping is looked for: runs of at least `minRun` samples at `level` or above. */
export interface ClipDetection {
  readonly level: number;
  readonly minRun: number;
}

/** Samples on each side of a block that show its runs whole. */
export const clipContext = 2048;

/** The level from which on sound may have been cut off, out of its largest sample and a tolerance in percent. */
export function clipLevel(peak: number, tolerance: number): number {
  return Math.fround(peak * (1 - tolerance / 100) * 0.99999);
}

/** The runs that were cut off, as pairs of the first sample and the length. */
export function findClips(
  samples: Float32Array,
  { level, minRun }: ClipDetection,
): Float32Array<ArrayBuffer> {
  const runs: number[] = [];
  for (let start = 0; start < samples.length; start++) {
    if (!(Math.abs(samples[start]) >= level)) continue;
    const side = Math.sign(samples[start]);
    let end = start + 1;
    while (end < samples.length && samples[end] * side >= level) end++;
    if (isCutOff(samples, start, end, side, minRun)) runs.push(start, end - start);
    start = end - 1;
  }
  return Float32Array.from(runs);
}

/** How far samples of a flat top may lie apart at least: a step of 16 bits, and the dither on it. */
const leastFlatness = 2 / 32768;
/** Shares of the top by which they may, too, since recorders hiss. The less does, the slower the waves that are told. */
const flatness = [0.002, 0.005, 0.01];
/** A smooth top that is so flat over three samples or more falls by at most 16 times as much beside them. */
const leastFall = 25;

/**
 * Whether a run of loud samples has a flat top that sound falls away from at an edge, as only a limit leaves it. The
 * slopes beside the top belong to the run, and say nothing.
 */
function isCutOff(
  samples: Float32Array,
  start: number,
  end: number,
  side: number,
  shortest: number,
): boolean {
  let top = 0;
  for (let i = start; i < end; i++) top = Math.max(top, samples[i] * side);
  return [leastFlatness, ...flatness.map((share) => share * top)].some((most) => {
    let length = 0;
    let flatEnd = start;
    for (let i = start, run = 0; i < end; i++) {
      run = samples[i] * side >= top - most ? run + 1 : 0;
      if (run <= length) continue;
      length = run;
      flatEnd = i + 1;
    }
    if (length < shortest) return false;
    const fallsAt = (place: number) => top - (samples[place] ?? 0) * side > leastFall * most;
    for (let i = 0; i < length; i++) {
      if (fallsAt(flatEnd + i) || fallsAt(flatEnd - length - 1 - i)) return true;
    }
    return false;
  });
}
