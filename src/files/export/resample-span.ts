/** Seconds of audio around a range that influence its first and last samples after resampling. */
const contextSeconds = 0.25;

/** The number of frames to render on both sides of a range. */
export interface ResampleMargins {
  readonly before: number;
  readonly after: number;
}

/**
 * Returns the margins needed to resample a range of a rendered source, such as a mix, to any rate. The first margin
 * starts at a whole second, where the frames of all rates coincide.
 */
export function resampleMargins(start: number, rate: number): ResampleMargins {
  // Twice the context, to be independent of rounding.
  const seconds = 2 * contextSeconds;
  const from = Math.floor(Math.max(0, start / rate - seconds));
  return { before: start - Math.round(from * rate), after: Math.round(seconds * rate) };
}

/** The range that an export reads from its source, and the part of the resampled frames that goes to the file. */
export interface ResampleSpan {
  /** In frames of the source. */
  readonly start: number;
  readonly end: number;
  /** In frames of the file, relative to the resampled `start`. */
  readonly first: number;
  readonly frames: number;
}

/**
 * Returns how to resample a range so that the result equals the same range of the resampled whole. Consecutive files,
 * such as the movements of a concert, then play on without a click. Resampled alone, a range would be treated as if
 * surrounded by silence.
 */
export function resampleSpan(
  [start, end]: readonly [start: number, end: number],
  length: number,
  fromRate: number,
  toRate: number,
): ResampleSpan {
  const scale = (frame: number) => Math.round((frame * toRate) / fromRate);
  const context = Math.ceil(contextSeconds * fromRate);
  // The frames of both rates coincide at the multiples of this period.
  const period = alignmentPeriod(fromRate, toRate);
  const begin = Math.floor(Math.max(0, start - context) / period) * period;
  return {
    start: begin,
    end: Math.min(length, end + context),
    first: scale(start) - scale(begin),
    frames: scale(end) - scale(start),
  };
}

/**
 * Euclid's algorithm for the greatest common divisor, in units of 1/65536 Hz as in the resampler, since rates may be
 * fractional.
 */
function alignmentPeriod(fromRate: number, toRate: number): number {
  const whole = Math.round(fromRate * 65536);
  let [divisor, rest] = [whole, Math.round(toRate * 65536)];
  while (rest > 0) [divisor, rest] = [rest, divisor % rest];
  return whole / divisor;
}
