/** Seconds of sound around a part that shape its first and last samples at another rate. */
const contextSeconds = 0.25;

/** Frames on both sides of a part. */
export interface Surroundings {
  readonly before: number;
  readonly behind: number;
}

/**
 * What has to be there around a part to convert it to any rate, where its source is made for that alone, such as a mix.
 * Frames of all rates meet at whole seconds.
 */
export function surroundingsOf(start: number, rate: number): Surroundings {
  // More than a conversion reads, whatever it is rounded to.
  const seconds = 2 * contextSeconds;
  const from = Math.floor(Math.max(0, start / rate - seconds));
  return { before: start - Math.round(from * rate), behind: Math.round(seconds * rate) };
}

/** What an export reads of its source, and which frames of that, once converted, make the file. */
export interface ConvertedSpan {
  /** At the rate of the source. */
  readonly start: number;
  readonly end: number;
  /** At the rate of the file, counted from where reading starts. */
  readonly first: number;
  readonly frames: number;
}

/**
 * How a part of a source is converted to another rate so that it is the same as in the converted whole. Files that go on
 * from each other, such as the movements of a concert, then meet without a click: by itself, a part would begin and end as
 * if there were silence around it.
 */
export function convertedSpan(
  [start, end]: readonly [start: number, end: number],
  length: number,
  fromRate: number,
  toRate: number,
): ConvertedSpan {
  const scale = (frame: number) => Math.round((frame * toRate) / fromRate);
  const context = Math.ceil(contextSeconds * fromRate);
  // Frames of both rates meet at the multiples of this.
  const grid = gridOf(fromRate, toRate);
  const begin = Math.floor(Math.max(0, start - context) / grid) * grid;
  return {
    start: begin,
    end: Math.min(length, end + context),
    first: scale(start) - scale(begin),
    frames: scale(end) - scale(start),
  };
}

/** The resampler, too, counts rates that are no whole numbers to 1/65536 Hz. */
function gridOf(fromRate: number, toRate: number): number {
  const whole = Math.round(fromRate * 65536);
  let [divisor, rest] = [whole, Math.round(toRate * 65536)];
  while (rest > 0) [divisor, rest] = [rest, divisor % rest];
  return whole / divisor;
}
